/** Whom the company owes, and who owes it: the sums of an account's lines by the party that they name. */
import { foldedName } from '../../../api/names'
import type { InCompany } from '../../base/lists'
import { employeesOf } from '../../org/employees'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { CUSTOMERS } from '../../sales/customers/parties'
import { VENDORS } from '../../warehouse/vendors'

/** In cents, on the debit side. `moved` is what the period itself changed. */
export interface PartyBalance {
  name: string
  /** The records by which it is known: a firm may stand in both purchase books. */
  ids: string[]
  open: number
  debit: number
  credit: number
  end: number
}

/** Answers what a record is called today. */
async function namesToday(reading: InCompany) {
  const lists = await Promise.all([CUSTOMERS.all(reading), SUPPLIERS.all(reading), VENDORS.all(reading)])
  const names = new Map(lists.flat().map(({ id, name }) => [id, name]))
  for (const { no, name } of await employeesOf(reading.sql, reading.session.company)) names.set(no, name)
  return names
}

/** Those with a balance or a movement, by their name. What nobody is named for stands under an empty one. */
export async function balancesByParty(reading: InCompany, code: string, period = '9999-12') {
  const { sql, session } = reading
  const rows = await sql<{ party: string; who: string; open: number; debit: number; credit: number }>`
    select party, who, sum(case when period < ${period} then debit - credit else 0 end) as open,
      sum(case when period = ${period} then debit else 0 end) as debit,
      sum(case when period = ${period} then credit else 0 end) as credit
    from fin_lines where company = ${session.company} and code = ${code} and period <= ${period} group by party, who`
  const names = await namesToday(reading)
  const parties = new Map<string, PartyBalance>()
  for (const { party, who, open, debit, credit } of rows) {
    const name = names.get(party) ?? who
    const own = parties.get(foldedName(name)) ?? { name, ids: [], open: 0, debit: 0, credit: 0, end: 0 }
    if (party && !own.ids.includes(party)) own.ids.push(party)
    own.open += Number(open)
    own.debit += Number(debit)
    own.credit += Number(credit)
    own.end = own.open + own.debit - own.credit
    parties.set(foldedName(name), own)
  }
  return parties
}
