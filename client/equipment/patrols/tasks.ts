/** The day's patrols, and one of them with its checklist, photos and position. */
import type { Reply } from '../../../api/contract'
import type { CheckItem, PatrolFigures, PatrolTask } from '../../../api/equipment/patrols'
import { plannedAt, tally } from '../../../api/equipment/patrols/rules'
import { PATROL_STATES } from '../../../api/equipment/states'
import { takePosition } from '../../hr/position'
import { chips } from '../../kit/choices'
import {
  html,
  actionBar,
  button,
  empty,
  card,
  panel,
  facts,
  note,
  notes,
  spread,
  stack,
} from '../../kit/page'
import { today } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { kpi, kpisInLine, tag, tinted, row, rows } from '../../kit/records'
import { chooseFiles } from '../../kit/files'
import { readPicture, thumbnails } from '../../kit/pictures'
import { calledToday } from '../../org/people/employees'
import { myUser, may, state } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, screenNow, show, to } from '../../shell/routing/routing'
import { MANAGING, TO_TASKS, whereText } from './patrol-places'

/**
 * The request for figures is added only for those who may manage patrols. For anyone else
 * `figures` stays undefined, and that alone decides between the management card and the button to
 * one's own rectification orders further down.
 */
export async function vInspect() {
  const isWorker = state.role === 'staff'
  const [{ tasks, all }, figures] = await ready(
    [],
    apiGet('/patrol/today'),
    ...(may({ role: 'manager', module: 'inspect' }) ? [apiGet('/patrol/figures')] : []),
  )
  // Counts within the tasks of the reply, while the total on the first tile is the reply's own
  // `all`.
  const count = (st: PatrolTask['st']) => tasks.filter((task) => task.st === st).length
  drawPage(
    {
      back: isWorker ? backTo('返回我的任务', 'vMytask') : backTo('返回园区', 'vPark'),
      title: '日常巡检',
      sub: `${today()} · 安全巡检`,
    },
    kpisInLine(
      kpi('巡检任务', all, '项', '今日计划'),
      kpi('已完成', count('已完成'), '项', '按时完成'),
      kpi('异常上报', count('异常'), '项', '需处理', count('异常') ? 'wn' : ''),
    ),
    card(
      isWorker ? '我的巡检任务（按授权）：' : '巡检任务',
      rows(
        tasks,
        taskRow,
        isWorker
          ? '您当前没有被分配巡检任务'
          : empty('今天没有巡检任务', button('新增或启用巡检点', to('vInspectPlan'), 'small main')),
      ),
    ),
    figures
      ? card('巡检管理', management(figures as PatrolFigures))
      : button('🛠 我的整改单', () => show('vRectify')),
    card(
      '巡检说明',
      notes(
        '每项巡检点按检查清单逐项确认（正常 / 异常）',
        '发现异常可上报，自动生成整改单并通知负责人',
        '巡检记录留存，可追溯到人、时间、照片',
      ),
    ),
  )
}

function management({ open, points, month }: PatrolFigures) {
  return rows([
    row({ icon: '🛠', title: '整改单', text: `${open} 单待整改`, open: () => show('vRectify') }),
    row({ icon: '📅', title: '巡检计划', text: `${points} 个巡检点`, open: to('vInspectPlan') }),
    row({ icon: '📖', title: '巡检记录', text: `本月 ${month.count} 次`, open: to('vInspectLog') }),
  ])
}

const stateTag = (st: PatrolTask['st']) => tag(st, PATROL_STATES[st].tone)

/**
 * A `done` of 0 drops its part of the text: with 5 items and none done the line ends at the 5,
 * with 2 done it goes on with the 2.
 */
function taskRow(task: PatrolTask) {
  const { id, point, st, area, owner, ownerId, items, done } = task
  return row({
    title: point,
    mark: stateTag(st),
    text: [
      `${area || '未分区'} ｜ 负责人 ${calledToday(ownerId, owner)} ｜ 计划 ${plannedAt(task)}`,
      `检查项 ${items.length} 项${done ? ` · 已完成 ${done} 项` : ''}`,
    ],
    open: () => show('vInspectDetail', id),
  })
}

/**
 * The state of one opened patrol. Its handlers and redraws share this one object and change it in
 * place, so it must be passed on and not copied.
 */
interface Patrol {
  /**
   * The patrol as last stored. `store` puts another object here after a change, so code that goes
   * on after an `await` has to read `patrol.task` again and not a variable taken from it before.
   */
  task: PatrolTask
  /** Results that were tapped and aren't stored yet: they show at once, and go if the back end doesn't take them. */
  tapped: Map<number, { r: CheckItem['r'] }>
  /** Photos that didn't get through. They are sent again with the submission, so that none has to be taken twice. */
  unsent: string[]
  /** The last of the changes that are on their way. */
  sending: Promise<boolean>
  /**
   * Made when the patrol is opened, and asked before each drawing, so that a late reply doesn't
   * draw over the screen the user has gone to since.
   */
  stillShown: () => boolean
}

export async function vInspectDetail(id: string) {
  const [task] = await ready([], apiGet(`/patrol/task?id=${encodeURIComponent(id)}`))
  // Already settled, so the first change that `store` chains to it needn't wait.
  const sending = Promise.resolve(true)
  drawPatrol({ task, tapped: new Map(), unsent: [], sending, stillShown: screenNow() })
}

/**
 * Draws everything anew from `patrol`. Handlers call it after they have changed that object, and
 * hold no state of the page themselves.
 */
function drawPatrol(patrol: Patrol) {
  const { task, tapped, unsent, stillShown } = patrol
  if (!stillShown()) return
  const { point, st, area, owner, ownerId, users, items, loc } = task
  // Managers, the person in charge and the assigned users may change the patrol. For others the
  // same page is drawn without buttons, and the checklist as plain facts.
  const patrols = may(MANAGING) || [ownerId, ...users].includes(myUser().id!)
  // Stored photos come first and unsent ones after them. `deletePhoto` works out from this order
  // which of the two lists a position belongs to.
  const photos = [...task.photos, ...unsent]
  const addButton = html`<button
    type="button"
    class="photo add"
    aria-label="添加照片"
    @click=${() => addPhotos(patrol)}
  >
    📷
  </button>`
  drawPage(
    { back: backTo(...TO_TASKS), title: html`${point} ${stateTag(st)}` },
    panel(facts(['巡检区域', area], ['负责人', calledToday(ownerId, owner)], ['计划时间', plannedAt(task)])),
    card(
      '检查清单',
      stack(
        ...items.map(({ n, r: stored }, item) =>
          checkRow(n, tapped.get(item)?.r ?? stored, patrols && ((r) => answerItem(patrol, item, r))),
        ),
      ),
    ),
    card(`拍照留证（${photos.length} 张）`, [
      html`<div class="photos">
        ${thumbnails(photos, patrols ? (at) => deletePhoto(patrol, at) : undefined)} ${patrols && addButton}
      </div>`,
      patrols && note('点 📷 拍照或从相册选择，可多张；点 × 删除'),
      unsent.length > 0 && note(`${unsent.length} 张还没有上传，提交时会重试`),
    ]),
    card('巡检定位', [
      patrols && button('📍 获取定位', () => notePosition(patrol), 'small', '定位中…'),
      note(`${whereText(loc)}${loc?.acc === undefined ? '' : `（精度 ${loc.acc}m）`}`),
    ]),
    patrols &&
      actionBar(
        button('提交巡检结果', () => submitPatrol(patrol), PATROL_STATES[st].open ? 'main' : ''),
        // A finding is put right next; the results can still be corrected.
        st === '异常' && button('🛠 去整改', () => show('vRectify'), 'main'),
      ),
  )
}

/** Sends changes one after the other, so that the last tap holds and a submission comes after all of them. */
function store(patrol: Patrol, request: () => Promise<Reply<PatrolTask>>) {
  const next = (stored: PatrolTask) => (patrol.task = stored)
  // The request is passed as a function, as a promise would already be on its way before its turn.
  // The chain needs `saved` to resolve to false on a failure: after a rejection the callbacks of
  // all later changes would be skipped.
  return (patrol.sending = patrol.sending.then(() => saved(request(), { next })))
}

async function answerItem(patrol: Patrol, item: number, r: '正常' | '异常') {
  const { task, tapped } = patrol
  // A new object for each tap, so that two taps with the same result can still be told apart
  // below.
  const tap = { r }
  tapped.set(item, tap)
  // Shows the tap before the back end has answered.
  drawPatrol(patrol)
  await store(patrol, () => apiPost('/patrol/task/answer', { id: task.id, item, r }))
  // Only the latest tap on an item may clear its entry. If 正常 is followed by 异常 before the first
  // reply, the entry holds the second object by then and stays until that one is through.
  if (tapped.get(item) === tap) tapped.delete(item)
  drawPatrol(patrol)
}

/**
 * Photos are read and sent one by one, with a redraw after each. One that can't be read is passed
 * over, one that can't be sent is kept in `unsent`.
 */
async function addPhotos(patrol: Patrol) {
  for (const file of await chooseFiles({ accept: 'image/*', many: true, camera: true })) {
    const data = await readPicture(file, { within: 800, quality: 0.8 })
    if (data && !(await sendPhoto(patrol, data))) patrol.unsent.push(data)
    drawPatrol(patrol)
  }
}

const sendPhoto = (patrol: Patrol, data: string) =>
  store(patrol, () => apiPost('/patrol/task/photo', { id: patrol.task.id, data }))

async function deletePhoto(patrol: Patrol, at: number) {
  const { task, unsent } = patrol
  // `at` counts through both lists. With 3 stored and 2 unsent photos, position 4 has no URL here,
  // so entry 4 - 3 = 1 of `unsent` goes, without a request.
  const url = task.photos[at]
  if (url) await store(patrol, () => apiPost('/patrol/task/photo/del', { id: task.id, url }))
  else unsent.splice(at - task.photos.length, 1)
  drawPatrol(patrol)
}

async function notePosition(patrol: Patrol) {
  const loc = await here(takePosition())
  // Without a position nothing is sent, and the one stored before stays.
  if (!loc) return say('定位不可用，请开启定位权限后重试')
  await store(patrol, () => apiPost('/patrol/task/locate', { id: patrol.task.id, loc }))
  drawPatrol(patrol)
}

async function submitPatrol(patrol: Patrol) {
  const { tapped, unsent } = patrol
  // Copied before the wait, because `answerItem` removes the entries from `tapped` as their
  // replies come in.
  const onTheirWay = [...tapped]
  // After this `patrol.task` holds what the back end took of those changes, so the copy can be
  // compared with it.
  await patrol.sending
  // A result that didn't get through has gone from the screen, and the user must see that first.
  if (onTheirWay.some(([item, { r }]) => patrol.task.items[item]?.r !== r)) return
  while (unsent.length) {
    // A photo leaves the list only once it is stored. The first failure ends the submission, and
    // that photo and those behind it stay for the next try.
    if (!(await sendPhoto(patrol, unsent[0]!))) return drawPatrol(patrol)
    unsent.shift()
  }
  await saved(apiPost('/patrol/task/submit', { id: patrol.task.id }), {
    alert: true,
    done: (submitted) => summaryOf(submitted),
    next: () => show('vInspect'),
  })
}

/**
 * Without the right to answer, `answer` is false and the row shows the result as text. Otherwise
 * 异常 is red only while it is the chosen one.
 */
function checkRow(text: string, result: CheckItem['r'], answer: false | ((r: '正常' | '异常') => unknown)) {
  if (!answer) return facts([text, result])
  const options = [
    ['正常', '正常'],
    ['异常', result === '异常' ? tinted('异常', 'red') : '异常'],
  ] as const
  return html`<div aria-label=${text}>
    ${spread(
      text,
      chips(options, result, (r) => r && answer(r)),
    )}
  </div>`
}

/**
 * Lines without content are falsy and are filtered out: 5 items in order, no photo and no position
 * leave three lines, the heading, the place and the counts.
 */
function summaryOf({ point, items, photos, loc }: PatrolTask) {
  const { ok, bad } = tally(items)
  return [
    '巡检已提交',
    point,
    `正常 ${ok} 项 / 异常 ${bad} 项`,
    bad && '已生成整改单并通知负责人',
    photos.length && `照片 ${photos.length} 张`,
    loc && `定位 ${loc.addr}`,
  ]
    .filter(Boolean)
    .join('\n')
}
