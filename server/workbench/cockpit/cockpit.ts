/** The management's figures. Each is counted by the subsystem that keeps the records, as its own screens count it. */
import { SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { isStopped } from '../../../api/equipment/devices/rules'
import { LINE_STATES } from '../../../api/production/states'
import { ACCOUNT_STATES } from '../../../api/org/states'
import { hasCome } from '../../../api/hr/attendance-rules'
import type { Module } from '../../../api/modules'
import { round, sum } from '../../../api/money'
import { isWorking } from '../../../api/org/employee-rules'
import { isRunning } from '../../../api/sales/customers/contract-rules'
import { dayText, instantOf, thisMonth, timeText } from '../../../api/times'
import { holdsGoods } from '../../../api/warehouse/rules'
import { together } from '../../../api/warehouse/units'
import type { Cockpit, CockpitApi, Named } from '../../../api/workbench/cockpit'
import { mayUse } from '../../base/caller'
import { type Endpoints, auditCount } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { DEVICES } from '../../equipment/devices/records'
import { presentOee } from '../../equipment/boards/oee'
import { inspectedEver } from '../../equipment/quality/board'
import { everybodysDays } from '../../hr/attendance/days'
import { monthOfPeople } from '../../hr/attendance/statistics'
import { accountsOf } from '../../org/accounts/accounts'
import { backupCount } from '../../org/protection/backups'
import { departmentsOf } from '../../org/departments'
import { employeesOf } from '../../org/employees'
import { activeMembers, usersSeenSince } from '../../org/people'
import { countRunning, countWorkOrders } from '../../production/orders/running'
import { finishedToday } from '../../production/work-done/daily-output'
import { LINES } from '../../production/structure/records'
import { contractsEndingSoon } from '../../sales/customers/contracts-due'
import { CUSTOMERS } from '../../sales/customers/parties'
import { CONTRACTS } from '../../sales/customers/records'
import { salesTotals } from '../../sales/orders/overviews'
import { stockValue } from '../../warehouse/documents/ledger'
import { STOCK_TRANSFERS } from '../../warehouse/stock/in-transit'
import { lowLevels } from '../../warehouse/stock/levels'
import { stockRows } from '../../warehouse/stock/rows'
import { usableStock } from '../../warehouse/stock/usable'
import { WAREHOUSES } from '../../warehouse/masters/warehouses'

export const cockpit: Endpoints<CockpitApi> = {
  'GET /cockpit': {
    right: { role: 'admin', module: 'dashboard' },
    async run(reading): Promise<Cockpit> {
      const ofModule = <Part>(
        module: Module | readonly Module[],
        count: (reading: Acting) => Promise<Part>,
      ) => (mayUse(reading.session, { module }) ? count(reading) : undefined)
      return {
        sales: await ofModule('erp', salesTotals),
        contracts: await ofModule(SEES_ALL_PARTIES.module, contracts),
        customers: await ofModule(SEES_ALL_PARTIES.module, customers),
        work: await ofModule('mes', work),
        lines: await ofModule('mes', lines),
        oee: mayUse(reading.session, { module: ['device', 'mes'] }) ? await presentOee(reading) : undefined,
        faultyDevices: (await DEVICES.all(reading)).filter(isStopped).map(named),
        quality: await ofModule('qc', inspectedEver),
        stock: await ofModule('wms', stock),
        people: await people(reading),
        leave: await ofModule('hr', leave),
        accounts: await accounts(reading),
        audit: await auditCount(reading, dayText()),
        backups: await backups(reading),
      }
    },
  },
}

const named = ({ name }: Named): Named => ({ name })

async function contracts(reading: Acting) {
  const all = await CONTRACTS.all(reading)
  return {
    amount: sum(all, ({ amount }) => amount),
    running: all.filter(isRunning).length,
    due: (await contractsEndingSoon(reading)).map(named),
  }
}

async function customers(reading: Acting) {
  const all = await CUSTOMERS.shown(reading)
  return { count: all.length, gradeA: all.filter(({ level }) => level.includes('A')).length }
}

async function work(reading: Acting) {
  const [counts, running] = [await countWorkOrders(reading), await countRunning(reading)]
  return { ...counts, running, output: await finishedToday(reading) }
}

async function lines(reading: Acting) {
  const all = await LINES.all(reading)
  return {
    count: all.length,
    running: all.filter(({ st }) => LINE_STATES[st].runs).length,
    out: sum(all, ({ out }) => out),
    cap: sum(all, ({ cap }) => cap),
    util: all.length && round(sum(all, ({ util }) => util) / all.length, 0),
  }
}

async function stock(reading: Acting) {
  const rows = await stockRows(reading)
  const stores = new Set((await WAREHOUSES.all(reading)).filter(holdsGoods).map(({ id }) => id))
  // Goods that were made before the company moved in are entered like materials.
  const isFinished = ({ cat, wh }: (typeof rows)[number]) => cat === '成品' || stores.has(wh)
  const moving = (await STOCK_TRANSFERS.open(reading)).filter(({ toWh }) => stores.has(toWh))
  const finished = [...(await usableStock(reading)).filter(isFinished), ...moving]
  return {
    kinds: new Set(rows.map(({ sku }) => sku)).size,
    value: await stockValue(reading, rows),
    finishedGoods: together(finished),
    low: (await lowLevels(reading)).map(({ name, qty, min, unit }) => ({ name, qty, min, unit })),
  }
}

async function people(reading: Acting) {
  const from = dayText(-6)
  const seen = await usersSeenSince(reading, instantOf(from))
  const days = await everybodysDays(reading, from, dayText())
  const came = new Set(days.filter(hasCome).map(({ emp }) => emp))
  const records = await employeesOf(reading.sql, reading.session.company)
  // A new member is an employee already before a device has asked for their record.
  const recorded = new Set(records.map(({ userId }) => userId))
  const newcomers = (await activeMembers(reading)).filter(({ id }) => !recorded.has(id))
  const employees = [
    ...records.filter(isWorking),
    ...newcomers.map(({ id, dept }) => ({ no: '', userId: id, dept })),
  ]
  const active = employees.filter(({ no, userId = 0 }) => seen.has(userId) || came.has(no))
  const busy = new Set(active.map(({ dept }) => dept))
  const depts = await departmentsOf(reading.sql, reading.session.company)
  return {
    employees: employees.length,
    active: active.length,
    depts: depts.length,
    activeDepts: depts.filter(({ name }) => busy.has(name)).length,
  }
}

async function leave(reading: Acting) {
  const away = (await monthOfPeople(reading, thisMonth())).flatMap(({ leave }) => leave || [])
  return { days: sum(away), people: away.length }
}

async function accounts(reading: Acting) {
  const all = (await accountsOf(reading)).filter(({ st }) => !ACCOUNT_STATES[st].waiting)
  const [stopped] = await reading.sql<{ count: number }>`select count(*) as count from members
    where company = ${reading.session.company} and status <> 1 and works = 1`
  return {
    count: all.length,
    enabled: all.filter(({ st }) => ACCOUNT_STATES[st].works).length,
    admins: all.filter(({ r }) => r === '管理层').length,
    staff: all.filter(({ r }) => r === '员工').length,
    stopped: stopped!.count,
  }
}

async function backups(reading: Acting) {
  const { count, newest } = await backupCount(reading)
  return { count, newest: newest ? timeText(newest) : undefined }
}
