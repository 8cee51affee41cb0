/** Demonstration devices. They are marked, no gateway reaches them, and nobody is told of their alarms. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { FireDemoApi, FireRule } from '../../../api/park/fire'
import { isSwitchable } from '../../../api/park/fire/labels'
import { timeText } from '../../../api/times'
import { type Change, type Sql, newId } from '../../base/database'
import type { Endpoints } from '../../base/endpoints'
import { RUNS_PARK } from '../rights'
import { raiseAlarm, type Watched } from './alarms'
import { putRule, isBroken } from './rules'

/** Name, type, code, location, reading, unit, battery. The one without a reading is offline. */
const DEVICES = [
  ['印刷车间烟感', 'smoke', 'SM-001', '印刷车间', 2.1, '%', 86],
  ['纸张仓库烟感', 'smoke', 'SM-002', '纸张仓库', 1.4, '%', 22],
  ['烘干房温感', 'temp', 'TP-001', '烘干房', 61, '℃', 91],
  ['食堂燃气报警器', 'gas', 'GS-001', '食堂后厨', 3, '%LEL', 78],
  ['东门消火栓', 'hydrant', 'HY-001', '厂区东门', 0.42, 'MPa', 64],
  ['消防水池', 'water', 'WT-001', '泵房', 1.7, 'm', null],
  ['1号消防泵', 'pump', 'PU-001', '泵房', 0, '', null],
  ['车间排烟风机', 'fan', 'FN-001', '印刷车间', 0, '', null],
  ['仓库防火卷帘', 'curtain', 'CT-001', '纸张仓库', 0, '', null],
  ['厂区消防广播', 'broadcast', 'BC-001', '门卫室', 0, '', null],
  ['车间声光报警器', 'alarm', 'AL-001', '后道车间', 0, '', null],
  ['办公楼手报', 'manual', 'MN-001', '办公楼一层', null, '', 55],
] as const

/**
 * The limits are set against the readings in DEVICES so that exactly two of them break: the drying
 * room's 61 is over 57 (critical) and the pool's 1.7 is under 1.8 (warn). The hydrant's 0.42 stays
 * above 0.25, and the smoke and gas readings stay below their limits. Changing a reading or a
 * threshold changes the number of open alarms, which the tests count.
 */
const RULES: FireRule[] = [
  { id: 1, name: '烟感浓度超限', dev_type: 'smoke', op: 'gt', threshold: 8, level: 'critical', enabled: 1 },
  { id: 2, name: '温度过高', dev_type: 'temp', op: 'gt', threshold: 57, level: 'critical', enabled: 1 },
  { id: 3, name: '燃气泄漏', dev_type: 'gas', op: 'gt', threshold: 25, level: 'critical', enabled: 1 },
  {
    id: 4,
    name: '消火栓水压不足',
    dev_type: 'hydrant',
    op: 'lt',
    threshold: 0.25,
    level: 'warn',
    enabled: 1,
  },
  { id: 5, name: '水池水位过低', dev_type: 'water', op: 'lt', threshold: 1.8, level: 'warn', enabled: 1 },
]

/**
 * Both endpoints touch only rows marked as demo in the caller's own company. The rules are not
 * stored there, yet the two alarms still appear, because fill judges by the constant RULES and not
 * by the table.
 */
export const fireDemo: Endpoints<FireDemoApi> = {
  'POST /park/fire/demo': {
    right: RUNS_PARK,
    run: ({ sql, session }) => fill(sql, session.company),
  },

  'POST /park/fire/demo/clear': {
    right: RUNS_PARK,
    run: ({ sql, session }) => clear(sql, session.company),
  },
}

/** Only the demonstration company keeps the rules: in a real one they would watch its real devices. */
export async function fillDemoCompany({ sql }: Change) {
  for (const rule of RULES) await putRule(sql, DEMO_COMPANY, rule)
  await fill(sql, DEMO_COMPANY)
}

/**
 * A reading of 0 counts as a reading, so the pump is online with val1 0. Only null makes a device
 * offline, with an empty last_report as if it had never reported.
 */
async function fill(sql: Sql, company: number) {
  // Filling twice must not double the devices: the old twelve go before twelve new ones come, with
  // new ids.
  await clear(sql, company)
  for (const [name, type, code, location, reading, unit, battery] of DEVICES) {
    const [device] = await sql<Watched>`
      insert into fire_devices (company, id, name, type, code, location, gateway, protocol, unit, ctrl, val1, battery,
        online, last_report, demo)
      values (${company}, ${newId()}, ${name}, ${type}, ${code}, ${location}, 'GW-DEMO', 'http', ${unit},
        ${isSwitchable(type)}, ${reading}, ${battery}, ${reading !== null}, ${reading === null ? '' : timeText()}, 1)
      returning *`
    // The alarm that raiseAlarm returns is dropped here, while takeReadings passes it on to
    // announce. That keeps demonstration alarms away from people and robots.
    for (const rule of RULES)
      if (reading !== null && isBroken(rule, type, reading))
        await raiseAlarm(sql, company, device!, rule, reading)
  }
}

/**
 * Commands carry no demo mark, so they are found through their devices and must go first. Once the
 * devices were deleted, the subquery would find nothing and the commands would stay behind.
 */
async function clear(sql: Sql, company: number) {
  await sql`delete from fire_commands where company = ${company}
    and device_id in (select id from fire_devices where company = ${company} and demo = 1)`
  await sql`delete from fire_alarms where company = ${company} and demo = 1`
  await sql`delete from fire_devices where company = ${company} and demo = 1`
}
