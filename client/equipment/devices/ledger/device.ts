/** One device: its master data, what a manager does with it, its health and its history. */
import { costOf } from '../../../../api/equipment/devices/costs'
import type {
  Device,
  Disposal,
  LifeEvent,
  Maintenance,
  PointCheck,
  Repair,
} from '../../../../api/equipment/devices/records'
import { isStopped, isUnchecked, statusAfter } from '../../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../../api/equipment/states'
import { roughYuan, roundedYuan } from '../../../../api/money'
import { shortDay } from '../../../../api/times'
import { actions, button, link, card, panel, empty, facts } from '../../../kit/page'
import type { Colour } from '../../../kit/colours'
import { ask, askText } from '../../../kit/dialogs'
import { columns, fmt, kpi, kpis, toned, row, rows, timeline } from '../../../kit/records'
import { calledToday } from '../../../org/people/employees'
import { LINES } from '../../../production/structure/records'
import { may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { ready } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { act } from '../../actions-and-people'
import { healthOf, utilisationOfWeek } from '../figures'
import { lineNote, missing, toHome, wayToRepair } from '../device-notes'
import { deviceTag, planTag, repairTag, resultTag, utilisation } from '../tags'
import { brandAndModel, isLineMeant, categoryName, DEVICES, lineName, MAINTENANCE_PLANS } from '../records'

/**
 * Everything is fetched together before drawing. The results come in the order of the requests
 * after the lists: the history first, then the checks, then the events. The id goes through
 * encodeURIComponent because it stands in a query string, where a character such as & would cut it
 * short.
 */
export async function vEquipDetail(id: string) {
  const [{ repairs, maintenance }, { rows: checks }, { rows: events }] = await ready(
    [DEVICES, MAINTENANCE_PLANS, LINES],
    apiGet(`/device/history?id=${encodeURIComponent(id)}`),
    windowOf('deviceChecks', { of: id }),
    windowOf('deviceEvents', { of: id }),
  )
  // Can only be looked up once `ready` has loaded DEVICES. An id that isn't in the ledger ends at
  // the substitute page, since all that follows needs the device's record.
  const device = DEVICES.by('id').get(id)
  if (!device) return missing('设备不存在')
  const plans = MAINTENANCE_PLANS.filter(({ dev }) => dev === id)
  // The complete history can be handed over, closed orders included, because wayToRepair picks out
  // an open one itself. If it finds one, the button for reporting a fault loses its emphasis.
  const toRepair = wayToRepair(device, repairs, 'main')
  drawPage(
    { back: toHome(), title: device.name, sub: `${id} · ${categoryName(device)}` },
    panel(masterData(device)),
    actions(
      button('🔍 点检', () => show('vDevCheck', id), isUnchecked(device) ? 'main' : ''),
      button('🛠 报修', () => show('vDevFix', id), isStopped(device) && !toRepair ? 'main' : ''),
      toRepair,
      may('device.edit') && button('✏️ 编辑', () => show('vEquipEdit', id)),
    ),
    may('device.edit') && lifeCycle(device),
    health(device, repairs),
    card('设备履历', history(repairs, checks, maintenance, events)),
    card(`维修记录（${repairs.length}）`, rows(repairs, repairRow, '暂无维修记录')),
    card(`点检记录（${checks.length}）`, rows(checks, checkRow, '暂无点检记录')),
    card(
      `保养计划（${plans.length}）`,
      rows(
        plans,
        (plan) =>
          row({ title: `${plan.type} · ${plan.items} · 下次 ${shortDay(plan.next)}`, mark: planTag(plan) }),
        '暂无保养计划',
      ),
    ),
  )
}

function masterData(device: Device) {
  const { kw, y, val, st, step, runH, cycle, next } = device
  // The status that a tap would lead to, used here just to word the link. If the user may not
  // edit, or there is no such status, the row stays without a link.
  const switched = may('device.edit') && statusAfter(device, 'switch')
  return facts(
    ['设备分类', categoryName(device)],
    ['品牌型号', brandAndModel(device)],
    ['装机功率', `${kw} kW`],
    ['投产年份', y],
    ['设备价值', val ? roughYuan(val) : ''],
    ['设备状态', deviceTag(st)],
    ['关联工序', step],
    ['所在产线', lineName(device)],
    ['运行时长', runH || isDemoCompany() ? `${fmt(runH)} h` : '—'],
    ['稼动率', utilisation(device)],
    ['点检周期', `每 ${cycle} 天`],
    ['下次点检', toned(shortDay(next), isUnchecked(device) && 'red')],
    ['当前状态', deviceTag(st)],
    ['操作', switched ? link(switched === '待机' ? '🔴 转待机' : '🟢 启动', () => switchStatus(device)) : ''],
  )
}

function lifeCycle(device: Device) {
  // A device out of use can only be brought back: moving, shelving and scrapping are offered again
  // once it has another status.
  if (device.st === '停用') return button('🟢 启用设备', () => reactivate(device))
  return actions(
    button('🔀 调拨', () => transfer(device)),
    button('📦 封存', () => shelve(device, '封存')),
    button('🗑 报废', () => shelve(device, '报废'), 'danger'),
  )
}

/**
 * Sends the status the page was drawn with, not the one wanted. The message takes the new status
 * from the reply, so it tells what was in fact stored.
 */
function switchStatus({ id, name, st: from }: Device) {
  return act(apiPost('/device/switch', { id, from }), ({ st }) => `${name} 已切换为：${st}`)
}

async function transfer(device: Device) {
  const { id, name } = device
  // The line's name as shown, not its stored value, because it is both proposed in the dialog and
  // compared with what the user types.
  const now = lineName(device)
  const lines = LINES.map((line) => line.name).join(' / ')
  const line = (await askText(`调拨 ${name} 到产线${lines && `（可选：${lines}）`}`, now))?.trim()
  // A cancelled dialog, an empty answer and the present line all end here without a message.
  // isLineMeant comes last, so that it is consulted only about a real change, and a refusal there
  // sends nothing.
  if (line && line !== now && (await isLineMeant(line)))
    await act(
      apiPost('/device/transfer', { id, line }),
      ({ from }) => `${name} 已调拨\n${linesNamed(`${from} → ${line}`)}`,
    )
}

const SHELVING = {
  封存: { outcome: '封存后设备停用，可随时启用', asked: '封存原因', usual: '订单不足，临时封存' },
  报废: { outcome: '报废后设备停用，不再计入可用设备', asked: '报废原因', usual: '设备老化，无维修价值' },
}

/**
 * Serves both shelving and scrapping, with SHELVING supplying the words for each. The reply may
 * name a production line that was stopped along with the device, which lineNote then adds on a
 * line of its own.
 */
async function shelve({ id, name }: Device, as: Disposal) {
  const { outcome, asked, usual } = SHELVING[as]
  if (!(await ask(`确认${as} ${name} ？\n${outcome}`))) return
  const reason = await askText(asked, usual)
  // Only null, from a cancelled dialog, stops the request. A reason that was emptied and confirmed
  // is still sent.
  if (reason !== null)
    await act(
      apiPost('/device/shelve', { id, as, reason }),
      (reply) => `${name} 已${as}${lineNote(reply, '\n')}`,
    )
}

async function reactivate({ id, name }: Device) {
  if (await ask(`确认启用 ${name} ？`))
    await act(apiPost('/device/reactivate', { id }), `${name} 已启用为待机`)
}

/** Without running hours, nothing is known of a real device's reliability. */
function health(device: Device, repairs: Repair[]) {
  // Each repair order counts as a failure: 1,000 running hours with 2 orders make an MTBF of 500
  // h, and with a mean repair time of 4 h the device is in order 500 / 504, or 99%, of the time.
  const { mtbf, inOrder } = healthOf(device, repairs)
  // healthOf gives numbers even for 0 running hours, such as an MTBF of 1 h, so this test has to
  // keep them off the page for a real company.
  const isKnown = device.runH > 0 || isDemoCompany()
  // Runs from the oldest day to today, and only the two ends are labelled; a no-break space fills
  // the places between. It is worked out for any company but drawn only for the demonstration one.
  const week = utilisationOfWeek(device).map(
    (util, day) =>
      [
        day === 0 ? '7天前' : day === 6 ? '今天' : '\u00a0',
        util,
        util >= 80 ? 'green' : util >= 50 ? 'blue' : 'amber',
      ] as const,
  )
  return [
    card(
      '设备健康度',
      kpis(
        kpi('故障次数', repairs.length, '次', '累计报修'),
        kpi('维修成本', costOf(repairs) ? roundedYuan(costOf(repairs)) : '—', '', '累计支出'),
        kpi('MTBF', isKnown ? fmt(mtbf) : '—', isKnown ? 'h' : '', '平均故障间隔'),
        kpi('完好率', isKnown ? `${inOrder}%` : '—', '', 'MTBF/(MTBF+MTTR)'),
      ),
    ),
    card(
      '近 7 日稼动率',
      isDemoCompany() ? columns(week, (util) => `${util}%`) : empty('系统不采集设备的运行时长和稼动率'),
    ),
  ]
}

/** A transfer is kept with the ids of its lines. */
const linesNamed = (transfer: string) =>
  transfer
    .split(' → ')
    .map((line) => lineName({ line }))
    .join(' → ')
/**
 * An empty note stays empty, so no bare pair of brackets appears.
 */
const noted = (note: string) => note && `（${note}）`

function history(repairs: Repair[], checks: PointCheck[], maintenance: Maintenance[], events: LifeEvent[]) {
  // Keeps `at` in full for sorting, while the title shows only the shortened day.
  const entry = (kind: string, at: string, text: string, colour: Colour) => ({
    at,
    title: `${kind} · ${shortDay(at)}`,
    text,
    colour,
  })
  // Four kinds of record are brought to one shape so that they can share a timeline. The note of a
  // transfer holds the ids of two lines and is turned into names; other events show their note as
  // stored.
  const all = [
    ...repairs.map(({ at, fault, st }) =>
      entry('报修', at, `${fault} · ${st}`, REPAIR_STATES[st].open ? 'red' : 'green'),
    ),
    ...checks.map(({ at, result, note }) =>
      entry('点检', at, result + noted(note), result === '合格' ? 'green' : 'amber'),
    ),
    ...maintenance.map(({ at, type, items }) => entry('保养', at, `${type} · ${items}`, 'blue')),
    ...events.map(({ at, type, note }) => entry(type, at, type === '调拨' ? linesNamed(note) : note, 'pur')),
  ]
  // Newest first, by comparing the times as text. That holds only while all four sources write
  // `at` in one format with the largest unit in front, as "05-02" sorts after "04-30". The sort
  // changes `all` in place, which is a new list, so the lists passed in keep their order.
  return all.length ? timeline(all.sort((a, b) => b.at.localeCompare(a.at))) : empty('暂无履历')
}

function repairRow(repair: Repair) {
  const { id, fault, by, at, level, assignee, assigneeId } = repair
  return row({
    title: `${id} · ${fault}`,
    mark: repairTag(repair),
    text: `${by} · ${shortDay(at)} · ${level}级${assignee ? ` · 维修人 ${calledToday(assigneeId, assignee)}` : ''}`,
  })
}

function checkRow({ id, by, at, items, result, note }: PointCheck) {
  return row({
    title: `${id} · ${by} · ${shortDay(at)} · ${items} 项`,
    mark: resultTag(result),
    text: noted(note),
  })
}
