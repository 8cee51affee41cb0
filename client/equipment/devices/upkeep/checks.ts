/** The page of point checks and faults, and the form of a point check. */
import type { PointCheck, Repair } from '../../../../api/equipment/devices/records'
import {
  isDue,
  isStopped,
  isUnchecked,
  isUsable,
  ITEM_RESULTS,
} from '../../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../../api/equipment/states'
import { dayText, shortDay } from '../../../../api/times'
import { html, button, link, links, step, ways, card, empty, note, notes, wrapping } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { table } from '../../../kit/table'
import { loadEmployees } from '../../../org/people/choices'
import { calledToday } from '../../../org/people/employees'
import { LINES } from '../../../production/structure/records'
import { myUser, may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { act, personChosen, personField, small } from '../../actions-and-people'
import { checkItemsOf } from './check-items'
import { lineNote, missing, noDevices, toLedger, wayToRepair } from '../device-notes'
import { deviceTag, repairTag, resultTag } from '../tags'
import { deviceName, DEVICES, lineName, loadOpenRepairs, MAINTENANCE_PLANS } from '../records'

/**
 * One each for checks and repairs, so asking for older rows of one table doesn't lengthen the
 * other. Both live outside the screens and so outlast a redraw.
 */
const [checksReach, repairsReach] = [reach(), reach()]
/**
 * Read at the time of the call, so a redraw asks for as many repairs as the user has reached by
 * then. Both views of the page load their repairs through this.
 */
const loadRepairs = () => windowOf('repairs', { newest: repairsReach.newest })

/**
 * The permission is tested before anything is loaded, so a user without it never sends the request
 * for checks from here.
 */
export async function vDevices() {
  if (!may('device.view')) return ownRepairs()
  // The plans are needed for the number on the maintenance button, the lines for the names in both
  // tables.
  const [found, checks] = await ready(
    [DEVICES, MAINTENANCE_PLANS, LINES],
    loadRepairs(),
    windowOf('deviceChecks', { newest: checksReach.newest }),
  )
  const stopped = DEVICES.filter(isStopped).length
  // Built ahead of the page because its place isn't fixed: it comes second when one of the loaded
  // repairs is the user's to do.
  const ledger = card('设备台账', DEVICES.length ? deviceTable(found.rows) : noDevices())
  // The checks' column of actions exists only if at least one loaded check can be taken back, and
  // then each row is tested again by itself. The devices' and plans' figures cover the whole
  // lists, while both record tables show windows that their buttons extend.
  drawPage(
    { back: backTo('返回产线', 'vLines'), title: '🔧 设备点检与故障', sub: '设备台账 · 点检 · 报修' },
    kpis(
      kpi('设备总数', DEVICES.length, '台', '在册设备'),
      kpi('运行正常', DEVICES.filter(isUsable).length, '台', '无异常'),
      kpi(
        '待点检',
        DEVICES.filter(isUnchecked).length,
        '台',
        '超周期未检',
        DEVICES.some(isUnchecked) ? 'wn' : '',
      ),
      kpi('故障/维修', stopped, '台', '停机设备', stopped ? 'dn' : ''),
    ),
    ways(
      button(`🗓 设备保养计划（${MAINTENANCE_PLANS.filter(isDue).length} 项待处理）`, () =>
        show('vMaintPlans'),
      ),
      button('📊 OEE 综合效率', to('vOEE')),
      button('📦 备件库存', to('vSpares')),
    ),
    // Whoever has a repair to do has come for it.
    found.rows.some(isMine) ? [repairCard(found), ledger] : [ledger, repairCard(found)],
    card('点检记录', [
      table(
        checks.rows,
        [
          ['单号', ({ id }) => id],
          ['设备', deviceName, 'name'],
          ['点检人', ({ by }) => by],
          ['日期', ({ at }) => shortDay(at)],
          ['项数', ({ items }) => items, 'n'],
          ['结果', ({ result, note }) => [resultTag(result), note && small(wrapping(note))], 'state'],
          checks.rows.some(mayWithdraw) && [
            '操作',
            (check) => mayWithdraw(check) && link('撤回', () => withdrawCheck(check)),
            'acts',
          ],
        ],
        { none: '暂无点检记录' },
      ),
      checksReach.more('显示更早的点检记录', checks.more),
    ]),
  )
}

/** Whoever may not see the ledger still follows the faults that they reported, and does the repairs given to them. */
async function ownRepairs() {
  // The devices are loaded although no ledger is shown, since the repairs' table takes the device
  // names from them.
  const [repairs] = await ready([DEVICES, LINES], loadRepairs())
  drawPage({ title: '🛠 设备报修', sub: '我报修的、派给我维修的' }, repairCard(repairs))
}

/**
 * Takes the loaded repairs so that a row can lead to a device's repair instead of to a new report.
 */
function deviceTable(repairs: readonly Repair[]) {
  // Running hours of 0 show as a dash, except for the demo company, which gets `0 h`. The date of
  // the next check turns red once the device counts as unchecked.
  return table(DEVICES, [
    ['编号', ({ id }) => id],
    ['设备', ({ name }) => name, 'name'],
    ['型号', ({ model }) => model],
    ['产线', lineName],
    ['运行时长', ({ runH }) => (runH || isDemoCompany() ? `${fmt(runH)} h` : '—'), 'n'],
    ['下次点检', (device) => toned(shortDay(device.next), isUnchecked(device) && 'red')],
    ['状态', ({ st }) => deviceTag(st)],
    [
      '操作',
      (device) => {
        const { id } = device
        // `wayToRepair` goes first; where it answers null or undefined, the row offers a new
        // report. The conditions at the end flag the action that the device's state calls for: a
        // check when one is outstanding, a report when the device is stopped.
        return links(
          step('点检', () => show('vDevCheck', id), isUnchecked(device)),
          wayToRepair(device, repairs) ?? step('报修', () => show('vDevFix', id), isStopped(device)),
        )
      },
    ],
  ])
}

/**
 * Serves the full page and the short one alike. `nextSteps` is used twice: to decide whether the
 * column of actions exists at all, and then to fill it, where `undefined` leaves a cell empty.
 */
function repairCard({ rows: repairs, more }: { rows: Repair[]; more: boolean }) {
  const list = table(
    repairs,
    [
      ['单号', ({ id }) => id],
      ['设备', deviceName, 'name'],
      ['产线', lineName],
      ['故障描述', ({ fault }) => wrapping(fault)],
      [
        '级别',
        ({ level }) => tag(level, level === '高' ? 'red' : level === '中' ? 'amber' : 'blue'),
        'state',
      ],
      ['报修人', ({ by }) => by],
      [
        '状态',
        (repair) =>
          html`${repairTag(repair)}${repair.assignee && small(`维修人 ${calledToday(repair.assigneeId, repair.assignee)}`)}`,
      ],
      repairs.some(nextSteps) && ['操作', nextSteps, 'acts'],
    ],
    {
      key: ({ id }) => id,
      none: empty('暂无报修', may('device.view') ? undefined : note('扫设备上的二维码即可报修')),
    },
  )
  return card('故障报修单', [list, repairsReach.more('显示更早的报修单', more)])
}

/** The user still has this repair to do. */
const isMine = ({ st, assigneeId }: Repair) => REPAIR_STATES[st].open && assigneeId === myUser().id

/**
 * Works out what this user may do with this repair. A finished repair offers nothing, and neither
 * does an open one that the user doesn't manage, hasn't been given and can't take back.
 */
function nextSteps(repair: Repair) {
  const { id, st, byId } = repair
  const { open, waiting } = REPAIR_STATES[st]
  // `isOwn` asks for more than having reported the fault: the repair must still be waiting. Once
  // it no longer is, the reporter can't withdraw it here, but whoever may edit devices still can.
  const [keeps, isOwn] = [may('device.edit'), waiting && byId === myUser().id]
  if (!open || !(keeps || isOwn || isMine(repair))) return undefined
  // The flag moves with the state: it is on 指派 while the repair waits and on 修复 afterwards. A
  // reporter without the right to edit sees just 撤回 on a waiting repair, and an assignee without
  // it sees just 修复, unless the two are the same person and the repair still waits.
  return links(
    keeps && step('指派', () => show('vFixAssign', id), !!waiting),
    (keeps || isMine(repair)) && step('修复', () => finishRepair(repair), !waiting),
    (keeps || isOwn) && link('撤回', () => withdrawFault(repair)),
  )
}

/** What found a fault is taken back with its repair, unless that is a colleague's. */
const mayWithdraw = ({ result, sharedRepair, before, byId, at }: PointCheck) =>
  (result === '合格' || sharedRepair) &&
  before &&
  (may('device.edit') || (byId === myUser().id && at === dayText()))

/**
 * Nothing is sent unless the question is confirmed. It names the device as well as the number,
 * since the usual reason to withdraw is having picked the wrong device.
 */
async function withdrawCheck(check: PointCheck) {
  const { id } = check
  if (await ask(`撤回 ${id} ${deviceName(check)} 的点检？\n点错设备时，撤回后设备仍为待点检`))
    await act(apiPost('/device/check/undo', { id }), `${id} 已撤回`)
}

async function withdrawFault(repair: Repair) {
  const { id, fault } = repair
  if (await ask(`撤回 ${id} ${deviceName(repair)}：${fault}？\n报错设备或误报时，撤回后设备和产线恢复原状`))
    await act(apiPost('/device/repair/undo', { id }), `${id} 已撤回`)
}

/**
 * First works out what finishing will do to the device, then asks with that outcome in the
 * question, and sends the request only after a yes.
 */
async function finishRepair(repair: Repair) {
  const { id } = repair
  // A repair can name a device that the ledger lacks; the empty object then leaves both values
  // `undefined` instead of throwing.
  const { st, disposal } = DEVICES.by('id').get(repair.dev) ?? {}
  // Asks afresh for the open repairs, because the table's window may end before an older one. The
  // list of things to wait for is empty: `DEVICES` was loaded by the screen that shows the button.
  const [open] = await ready([], loadOpenRepairs())
  const other = open.find((each) => each.dev === repair.dev && each.id !== id)
  // The order decides. Another open repair comes first, then a device that is out of use with a
  // recorded disposal, and otherwise the device returns to 运行. With repairs 11 and 12 open on one
  // running-line device, finishing 11 names 12 and keeps the status; finishing 12 afterwards falls
  // through to the later cases.
  const outcome = other
    ? `该设备还有报修 ${other.id} 未完成，仍保持「${st}」状态`
    : st === '停用' && disposal
      ? `设备已${disposal}，仍保持「停用」状态`
      : '设备将恢复为「运行」状态'
  if (!(await ask(`确认 ${id} 已修复？\n${outcome}`))) return
  // The closing message takes the status from the reply and not from the forecast above, so it
  // stays right if something changed while the question was open. 运行 is worded as 正常, and other
  // statuses appear as they are.
  await act(
    apiPost('/device/repair/done', { id }),
    (now) =>
      `已标记修复\n${id}\n${deviceName(repair)} 状态：${now.st === '运行' ? '正常' : now.st}\n\n如产线已停机，请在产线页手动启动`,
  )
}

export async function vDevCheck(id: string) {
  // The employees are loaded before the form is built, for the field that picks the checker.
  await ready([DEVICES], loadEmployees())
  const device = DEVICES.by('id').get(id)
  // An id from a label or link may not be in the ledger. `missing` draws its own page, and
  // returning here keeps the form from replacing it.
  if (!device) return missing('设备不存在')
  const { name, model, cat, cycle } = device
  // Taken once, because the fields and the submitted results both follow the order of this list.
  const items = checkItemsOf(cat)
  // Each field is keyed by its item's wording, so two equal items in one category would share a
  // single answer. All start at 合格, so the checker changes just what is wrong.
  const answers = form(
    Object.fromEntries(
      items.map((item) => [item, field.one(item, ITEM_RESULTS, { value: '合格', required: true })]),
    ),
  )
  // A form apart from the answers, so that the person can stand above the items and the note below
  // them, and so that an item's wording can't clash with `by` or `note`.
  const about = form({
    by: personField('点检人'),
    note: field.text('备注', { hint: '异常说明（可选）', max: 200 }),
  })
  // Submitting runs through `about`; the answers are read from their draft, which has a value for
  // each item from the start.
  const submit = () =>
    about.submit(({ by, note }) => {
      const { name: checker, userId: byId } = personChosen(by)
      // The results go out as a bare list without the items' names, so a position is all that
      // tells which item is meant. The first is the guards, as `checkItemsOf` puts them in front.
      // Reordering the items changes what a position stands for.
      const results = items.map((item) => answers.draft[item]!)
      return saved(apiPost('/device/check', { id, by: checker, byId, note, results }), {
        alert: true,
        // Whether a repair was reported picks the message. If so, it gives the number of failed
        // items, the repair's number and the device's new status, and `lineNote` adds a line only
        // where production was stopped. Otherwise it gives the day of the next check.
        done: ({ abnormal, reported, st, next }) =>
          reported
            ? `点检完成：异常\n${name}\n${abnormal} 项不合格\n\n已自动生成报修单 ${reported.fid}\n设备状态：${st}${lineNote(reported, '\n')}`
            : `点检完成：全部合格\n${name}\n下次点检：${shortDay(next)}`,
        next: () => show('vDevices'),
      })
    })
  // The model's brackets disappear along with an empty model, because `model &&` then yields the
  // empty string.
  drawPage(
    { back: toLedger(), title: '🔍 设备点检', sub: `${id} · ${name}${model && `（${model}）`}` },
    section(
      '',
      about.fields('by'),
      answers.fields(),
      about.fields('note'),
      button('提交点检', submit, 'main'),
    ),
    notes('任一检查项异常将自动生成报修单并通知设备主管', `点检周期：每 ${cycle} 天一次`),
  )
}
