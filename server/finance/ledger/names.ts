/** Whom a name means: a firm is the same one by its record's name and by all that its invoices call it. */
import {
  BILLS_GIVEN,
  BILLS_HELD,
  DEBTS,
  PAYABLE,
  PREPAID,
  RECEIVABLE,
  RECEIVED_AHEAD,
  type SubjectCode,
} from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { foldedName } from '../../../api/names'
import { PROVINCES } from '../../../api/provinces'
import type { InCompany } from '../../base/lists'
import { madeOnce } from '../../../api/made-once'
import { employeesOf } from '../../org/employees'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { CUSTOMERS } from '../../sales/customers/parties'
import { INVOICES } from '../../sales/orders/records'
import { sellersOfGoods } from '../../warehouse/costs/invoiced'
import { VENDORS } from '../../warehouse/masters/vendors'
import type { VoucherLine } from './voucher-draft'

/** Somebody by the name of today, with the records of that name: a firm may stand in both purchase books, and a stranger in none. */
export interface Party {
  name: string
  ids: string[]
}

interface Named {
  id: string
  name: string
}

const OF_CUSTOMERS: readonly string[] = [RECEIVABLE, BILLS_HELD, RECEIVED_AHEAD]
const OF_SUPPLIERS: readonly string[] = [PAYABLE, BILLS_GIVEN, PREPAID]

const titles = INVOICES.derived(({ party: id, title: name }): Named => ({ id, name }))
/** A customer's thousandth invoice tells no new name. */
const differing = madeOnce((named: readonly Named[]) => [
  ...new Map(named.map((each) => [`${each.id} ${each.name}`, each])).values(),
])

/** The records of those whom an account's lines may name, and what firms are called beside that: in short, or on their invoices. */
async function namesOn(reading: InCompany, code: SubjectCode): Promise<(readonly Named[])[]> {
  if (OF_CUSTOMERS.includes(code)) {
    const customers = await CUSTOMERS.all(reading)
    const inShort = customers.map(({ id, short_name: name }) => ({ id, name }))
    return [customers, inShort, differing(await titles(reading))]
  }
  if (OF_SUPPLIERS.includes(code)) {
    const suppliers = [...(await VENDORS.all(reading)), ...(await SUPPLIERS.all(reading))]
    return [suppliers, await sellersOfGoods(reading)]
  }
  const employees = await employeesOf(reading.sql, reading.session.company)
  return [employees.map(({ no: id, name }) => ({ id, name }))]
}

export type WhoIs = Awaited<ReturnType<typeof whoIsOn>>

/**
 * Answers whom a name means on an account, such as that on an invoice or in the old books, and whom a voucher's summary does. That is the
 * only one of whom a name stands in it, also where only the books know them. `told` says who else is called how.
 */
export async function whoIsOn(reading: InCompany, code: SubjectCode, told: readonly Named[] = []) {
  const { sql, session } = reading
  const [records = [], ...others] = await namesOn(reading, code)
  const byId = new Map<string, Party>()
  const recorded = new Map<string, Party>()
  for (const [called, same] of groupBy(records, ({ name }) => foldedName(name))) {
    const party = { name: same[0]!.name, ids: same.map(({ id }) => id) }
    recorded.set(called, party)
    for (const id of party.ids) byId.set(id, party)
  }
  const known = new Names<Party>()
  /** Nobody where several firms are called so. */
  const inShort = new Names<Party | undefined>()
  const learn = (called: string, party?: Party) => {
    if (!called || !party || known.has(called)) return
    known.set(called, party)
    const short = SHORT.exec(called)?.groups!.short ?? called
    inShort.set(short, inShort.has(short) && inShort.get(short) !== party ? undefined : party)
  }
  for (const { id, name } of told) learn(foldedName(name), byId.get(id))
  for (const [called, party] of recorded) learn(called, party)
  for (const { id, name } of others.flat()) learn(foldedName(name), byId.get(id))

  const booked = await sql<{ name: string }>`
    select who as name from fin_lines where company = ${session.company} and code = ${code} and party = '' and who <> ''
    union select who from fin_opening_parties where company = ${session.company} and code = ${code}`
  const called = (name: string) => meant(name, known, isName) ?? inShort.get(foldedName(name))
  const strangers = booked.filter(({ name }) => !called(name))
  for (const { name } of strangers) learn(foldedName(name), { name, ids: [] })
  return {
    known,
    /** By the record's id, where there is one. Whom nobody knows is a stranger of that name. */
    named: (name: string, id = ''): Party => byId.get(id) ?? called(name) ?? { name, ids: [] },
    toldOf: (summary: string) =>
      meant(summary, known, isSummary) ?? meant(summary, inShort, isSummary, AFTER_VERB),
  }
}

/** Knows how its names begin, so that most places of a text need no further look. */
class Names<Named> extends Map<string, Named> {
  readonly begins = new Set<string>()

  override set(name: string, named: Named) {
    this.begins.add(name[0]!)
    return super.set(name, named)
  }
}

/** With what a registered name goes on: 金桥钢材 is 上海金桥钢材（集团）贸易有限公司, but not 金桥钢材市场. */
const ENDINGS = String.raw`(\([^)]*\)|集团|股份|实业|科技|商贸|工贸|贸易|制品|制造|加工)*((有限)?(责任)?公司|厂|(经营|经销|门市|服务)部|商行|商店|店|co\.?,?ltd\.?)?`
const ENDING = new RegExp(`^${ENDINGS}`)
/** What people call 浙江省永康市鸿达五金经营部: 鸿达五金. */
const SHORT = new RegExp(`^(${PROVINCES.join('|')})?省?(\\p{L}{2,3}?[市县])?(?<short>.{3,}?)${ENDINGS}$`, 'u')
/** 付鸿达五金货款 may mean that firm, but 付义乌鸿达五金货款 doesn't. */
const AFTER_VERB = /(^|\P{L}|[付收给到还欠转汇月款])$/u
/** In a summary, anything may follow but more of another firm's name. */
const MORE = /^((?![款费付收给出进到本])\p{L}){0,6}(公司|厂|经营部|商行|城|市场)/u

const isName = (after: string) => !/^[\p{L}\d]/u.test(after.replace(ENDING, ''))
const isSummary = (after: string) => !MORE.test(after.replace(ENDING, ''))

/** No firm's name is longer. */
const LONGEST = 60

/** The only one of whom a name stands in the text. What comes before or after it may tell of another firm. */
function meant(
  text: string,
  known: Names<Party | undefined>,
  mayFollow: (after: string) => boolean,
  before = /^/,
) {
  const folded = foldedName(text)
  const whole = known.get(folded)
  if (whole) return whole
  const found: { called: string; party: Party }[] = []
  for (let start = 0; start < folded.length; start++) {
    if (!known.begins.has(folded[start]!)) continue
    for (let end = start + 1; end <= Math.min(folded.length, start + LONGEST); end++) {
      const called = folded.slice(start, end)
      const party = known.get(called)
      if (party && before.test(folded.slice(0, start)) && mayFollow(folded.slice(end)))
        found.push({ called, party })
    }
  }
  // A short name may be a part of a longer one.
  const [longest] = found.toSorted((one, other) => other.called.length - one.called.length)
  const isThey = ({ called, party }: (typeof found)[number]) =>
    party === longest!.party || longest!.called.includes(called)
  return found.every(isThey) ? longest?.party : undefined
}

/** The customer that a supplier is, too. Their records may bear two names of the firm. */
export async function asCustomer(reading: InCompany, supplier: string) {
  const [suppliers, customers] = [await whoIsOn(reading, PAYABLE), await whoIsOn(reading, RECEIVABLE)]
  const isTheirs = ({ ids }: Party) => ids.includes(supplier)
  const called = [...suppliers.known].flatMap(([name, own]) => (isTheirs(own) ? customers.named(name) : []))
  const calling = [...customers.known].flatMap(([name, own]) => (isTheirs(suppliers.named(name)) ? own : []))
  return [...called, ...calling].flatMap(({ ids }) => ids)[0]
}

/** Names the lines on debts that name nobody by whom the voucher's summary means. */
export async function withParties<Line extends VoucherLine>(
  reading: InCompany,
  summary: string,
  lines: readonly Line[],
): Promise<Line[]> {
  const named = []
  for (const line of lines) {
    const isOpen = DEBTS.includes(line.code) && !line.who
    const party = isOpen ? (await whoIsOn(reading, line.code)).toldOf(summary) : undefined
    named.push(party ? { ...line, party: party.ids[0], who: party.name } : line)
  }
  return named
}
