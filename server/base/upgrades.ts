/** Puts what companies have stored into the form that today's code reads, where a table's step in SQL can't do it. */
import type { ListName, Lists } from '../../api/records'
import type { Change, Database } from './database'
import type { InCompany, List } from './lists'
import { DONE } from './made-in'
import { CannotStart } from './settings'

/** Runs once for each company that was there before it. It takes old rows as they are, and never fails on one. */
export type Upgrade = (change: Change & InCompany) => Promise<void>

export const upgradesTables = [`create table upgrades (name text primary key)`]

/**
 * Upgrades that the oldest data which can be upgraded has behind it, so their code is gone. A new database notes them too:
 * one that has companies and lacks any of these is older. Whoever removes an upgrade's code enters its name.
 */
const RETIRED = `
  messagesOfDepartments peopleByIds noteWhoLeft linkFlows linkTemplates linkDocuments keepForms markStandIns linkProduction
  linkFinished priceShifts stopsOfSteps logOldReports unitsOfReports monthsOfReports forgetInventedCapacity
  categoriesInOneWording forgetMadeUpLines purchasesById purchaseHubById contractsOfNodes emptyContacts customersOfOrders
  countShipments bookAdvances settleAdvances tellUnmade nameBilledSales plainPatrolForms payOfDepartments
  assessedDepartments datedExchanges keepApproved holdersOfAssets sumInvoices expensePlaces unverifiedInvoices paidClaims
  doorHolders linkTollOrders countOldTakings nameAsInCrm bindRoles undatedAccounts trustCollectors linkPartners
  nobodyDecidesAlone linesWithoutNobody unitsOfLineSide shareWhatLiesAtLine linkWork sumDays wagesOfOrders
  hoursOfEquipment sumMonths unitsOfDays unitsOfShifts unitsOfMonths countsOfReports pricesOfMonths tellersOfReports
  sumOperations forgetLineSideLines batchesWithinStores batchesAtTheirGoods valueStock oneLineForAll goodsAtTheirStores
  recordsOfBatches placeGoods offsetsInTheBooks hubOrdersThatAreOver nameBookedReceipts customersOfBills productsOfWork
  unitsOfChainWork unearned ordersOfChainWork picksOfChainWork unitsOfMachineDays deviceLines keepOnlyTyped sumPaid
  paidPieces keepWageSubjects taxedByHand nameParties reimbursedTax closeEarlierMonths
  datedContracts enteredPieces forgetPickLogs recordsOfPapers pricesOfInvoices badByName keepRequested costsOfOrders billsOfPayments billsOfShipments vouchersOfBills paymentsOfTypedMoney billsOfLosses codesOfMadeGoods billsOfShipmentsAlone billsOfOrdersInHand amountsOfRefunds refundsOfLines keepDoubtful batchesOfKept`
  .trim()
  .split(/\s+/)

/** Some databases have noted these upgrades, and none needs them. */
const PASSING = /^(closeOrders|goodsOutside|requestsThatWait|suppliersOfUninvoiced|\w+\.open(ed)?)$/

/** The day since which versions leave data that this one can upgrade, and the last version that upgrades older data. */
const OLDEST = { since: '2027 年 1 月 2 日', bridge: 'bd478659d' }

/**
 * Refuses the data of a newer version, which this one would read wrongly, and of one that is too old to be upgraded. It
 * changes nothing, so that the version which the user is told of can still open it. Whoever starts this one on older data reads
 * that it takes a while.
 */
export async function refuseForeignData(
  { sql, migrate }: Database,
  tables: Record<string, string[]>,
  upgrades: Record<string, Upgrade>,
) {
  await migrate({}) // An empty database has no notes of its steps yet.
  const steps = await sql<{ subsystem: string; step: number }>`select subsystem, step from migrations`
  const taken = new Map(steps.map(({ subsystem, step }) => [subsystem, step]))
  const noted = taken.has('upgrades') ? await sql<{ name: string }>`select name from upgrades` : []
  const done = new Set(noted.map(({ name }) => name))

  const [company] = taken.has('session') ? await sql`select id from companies limit 1` : []
  const lacksTables = Object.entries(tables).some(
    ([list, own]) => (taken.get(list) ?? 0) <= own.lastIndexOf(DONE),
  )
  if ((steps.length && lacksTables) || (company && RETIRED.some((name) => !done.has(name))))
    throw new CannotStart(
      `数据来自 ${OLDEST.since}以前的版本，当前版本无法直接升级。` +
        `请先备份，用 git checkout ${OLDEST.bridge} 换到中间版本并启动一次，再换回当前版本`,
    )

  const known = new Set([...Object.keys(upgrades), ...RETIRED])
  const isNewer =
    steps.some(({ subsystem, step }) => step > (tables[subsystem]?.length ?? 0)) ||
    [...done].some((name) => !known.has(name) && !PASSING.test(name))
  if (isNewer)
    throw new CannotStart('数据已由更新的版本升级过，当前版本无法使用。请换回更新的版本，或恢复升级前的备份')
  if (company && steps.some(({ subsystem, step }) => step < tables[subsystem]!.length))
    console.log('正在升级数据。视频多的要等几分钟，请不要关闭')
}

/** Runs what hasn't run on this database yet, in the order in which it is entered. */
export async function upgradeCompanies(database: Database, upgrades: Record<string, Upgrade>) {
  const done = new Set(
    (await database.sql<{ name: string }>`select name from upgrades`).map(({ name }) => name),
  )
  const retired = RETIRED.map((name): [string, Upgrade] => [name, async () => {}])
  for (const [name, upgrade] of [...retired, ...Object.entries(upgrades)]) {
    if (done.has(name)) continue
    await database.change(async (change) => {
      // Of several back ends that start together, one does it.
      const [mine] = await change.sql`
        insert into upgrades (name) values (${name}) on conflict (name) do nothing returning name`
      if (!mine) return
      for (const { id } of await change.sql<{ id: number }>`select id from companies order by id`)
        await upgrade({ ...change, session: { company: id } })
    })
  }
}

/** An upgrade for each of these fields: rows that were stored before it existed get this value. */
export const filled = <Name extends ListName>(
  name: Name,
  list: List<Lists[Name]>,
  fields: Partial<Lists[Name]>,
) =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]): [string, Upgrade] => [
      `${name}.${field}`,
      (change) =>
        renewRows(change, list, (row) => (field in (row as object) ? undefined : { ...row, [field]: value })),
    ]),
  )

/** Stores each row of a list that `renew` answers in another form. It answers nothing for a row that stays as it is. */
export async function renewRows<Row>(
  change: InCompany,
  list: List<Row>,
  renew: (row: Row) => Row | undefined,
) {
  await list.putAll(
    change,
    (await list.all(change)).flatMap((row) => renew(row) ?? []),
  )
}
