/** The maintenance plans with their due dates, and the log of what was performed. */
import type { Maintenance, MaintenancePlan } from '../../../../api/equipment/devices/records'
import { isDue, planStatus } from '../../../../api/equipment/devices/rules'
import type { Stored } from '../../../../api/records'
import { shortDay } from '../../../../api/times'
import { button, step, callout, card, empty, wrapping } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { kpi, kpis, toned } from '../../../kit/records'
import { table } from '../../../kit/table'
import { calledToday } from '../../../org/people/employees'
import { myUser, may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, together } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, to } from '../../../shell/routing/routing'
import { act } from '../../actions-and-people'
import { toLedger } from '../device-notes'
import { planColour, planTag } from '../tags'
import { deviceName, DEVICES, MAINTENANCE_PLANS } from '../records'

/**
 * The reach is kept in the module because two functions share it: loadLog asks for as many rows as
 * it says, and logTable draws the control that extends it.
 */
const logReach = reach()
/**
 * The order of the two requests matters to vMaintPlans, which reads the figures as log[0] and the
 * window of log rows as log[1].
 */
const loadLog = () =>
  together(apiGet('/device/upkeep/figures'), windowOf('maintenanceLog', { newest: logReach.newest }))

/** Whoever may not see the ledger still finds the plans that they are named for. */
export async function vMaintPlans() {
  // This one permission decides three things: whether the log is requested, whether there is a way
  // back to the ledger, and, through log, whether the monthly figure and the log card appear.
  const seesLedger = may('device.view')
  // Without the permission nothing is spread into the call, so log is undefined and the parts that
  // depend on it are skipped. The log isn't even requested in that case.
  const [log] = await ready([DEVICES, MAINTENANCE_PLANS], ...(seesLedger ? [loadLog()] : []))
  // The tile for plans soon due subtracts this number from all plans for which isDue holds, and so
  // counts on isDue holding for overdue plans too. With 5 due plans, 2 of them overdue, it shows
  // 3.
  const overdue = MAINTENANCE_PLANS.filter((plan) => planStatus(plan) === '已逾期')
  // Names each overdue plan by device and type for the red callout, which appears only if there is
  // at least one.
  const named = overdue.map((plan) => `${deviceName(plan)}（${plan.type}）`).join('、')
  drawPage(
    {
      back: seesLedger ? toLedger() : undefined,
      title: '🗓 设备保养计划',
      sub: '周期保养 · 到期提醒',
    },
    kpis(
      kpi('保养计划', MAINTENANCE_PLANS.length, '项', '在册计划'),
      kpi('已逾期', overdue.length, '项', '需立即处理', overdue.length ? 'dn' : ''),
      kpi('即将到期', MAINTENANCE_PLANS.filter(isDue).length - overdue.length, '项', '3 天内到期', 'wn'),
      log && kpi('本月完成', log[0].maintained, '次', '保养记录'),
    ),
    overdue.length > 0 && callout(`⚠ 有 ${overdue.length} 项保养已逾期，请尽快安排：${named}`, 'red'),
    card(
      '保养计划',
      table(
        MAINTENANCE_PLANS,
        [
          ['编号', ({ id }) => id],
          ['设备', deviceName, 'name'],
          ['类型', ({ type }) => type],
          ['周期', ({ cycle }) => `${cycle} 天`, 'n'],
          ['上次', ({ last }) => shortDay(last)],
          ['下次', (plan) => toned(shortDay(plan.next), isDue(plan) ? planColour(plan) : 'gray')],
          ['负责人', ({ ownerId, owner }) => calledToday(ownerId, owner)],
          ['状态', planTag],
          MAINTENANCE_PLANS.some(mayPerform) && [
            '操作',
            (plan) => mayPerform(plan) && step('执行保养', () => openMaintenance(plan), isDue(plan)),
          ],
        ],
        {
          // Rows are identified by the plan's id, not by their place in the list.
          key: ({ id }) => id,
          none: empty(
            '暂无保养计划，系统不提供计划录入',
            button('设备点检与故障', to('vDevices'), 'small main'),
          ),
        },
      ),
    ),
    log && card('保养记录', logTable(log[1])),
  )
}

/**
 * Takes one window of the log. The flag more says whether older rows remain, and is handed on to
 * the control below the table.
 */
function logTable({ rows: log, more }: { rows: Maintenance[]; more: boolean }) {
  const list = table(
    log,
    [
      ['单号', ({ id }) => id],
      ['设备', deviceName, 'name'],
      ['类型', ({ type }) => type],
      ['保养项', ({ items }) => wrapping(items)],
      ['执行人', ({ by }) => by],
      ['日期', ({ at }) => shortDay(at)],
    ],
    { none: '暂无记录' },
  )
  return [list, logReach.more('显示更早的保养记录', more)]
}

/**
 * Someone without the right to edit may still carry out the plans they own. The table uses this
 * test twice: for each row's button, and to leave out the whole column when no plan passes.
 */
const mayPerform = ({ ownerId }: MaintenancePlan) => may('device.edit') || ownerId === myUser().id

/**
 * Asks for confirmation first, naming the device, the type and the items, and sends nothing if it
 * is declined.
 */
async function openMaintenance(plan: Stored<'maintenancePlans'>) {
  // The revision is sent with the id, so the request says which state of the plan the user was
  // looking at.
  const { id, rev, type, items } = plan
  const name = deviceName(plan)
  if (!(await ask(`执行保养\n${name} · ${type}\n保养项：${items}\n\n确认已完成保养？`))) return
  // The next due date in the message is taken from the answer to the request. It isn't worked out
  // from the cycle here.
  await act(
    apiPost('/device/maintenance/done', { id, rev }),
    ({ next }) => `保养已完成\n${name}\n类型：${type}\n下次保养：${shortDay(next)}`,
  )
}
