/**
 * The balances with which the books begin, pasted from the trial balance of the system that was used before. They say in
 * which month that is.
 */
import { belowTitles, cellsOf, linesOf } from '../../../api/csv'
import { type OpeningsApi, OpeningText } from '../../../api/finance/ledger/openings'
import { DEBTS, type SubjectCode, SUBJECTS, subjectNamed } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan, yuan, accountedNumber } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
import { firstMonth, openedIn } from './balances'
import { billOpenings } from './opening-bills'
import { EDIT, figureOf, READ } from './requests'
import { narrow } from '../../../api/narrow'

export const openingTables = madeIn(
  3,
  `create table fin_openings (
    company bigint not null, code text not null, debit bigint not null, credit bigint not null,
    period text not null default '', primary key (company, code))`,
  // Whom the company owed, or who owed it, when the books began.
  `create table fin_opening_parties (
    company bigint not null, code text not null, who text not null, debit bigint not null, credit bigint not null,
    primary key (company, code, who))`,
)

/** In cents. */
type Sides = Record<'debit' | 'credit', number>

interface Opening extends Sides {
  code: SubjectCode
  /** Of a debt, the parts that name a customer, a supplier or somebody else. */
  parties?: Map<string, Sides>
}

export const openings: Endpoints<OpeningsApi> = {
  'GET /fin/opening/list': { right: READ, run: openingsOf },

  'POST /fin/opening/import': {
    right: EDIT,
    body: OpeningText,
    async stands(change) {
      const { debit_total, credit_total } = await openingsOf(change)
      const why = `期初余额刚被其他人导入过（现借方合计 ${yuan(debit_total)}，贷方合计 ${yuan(credit_total)}）`
      return { debit_total, credit_total, why }
    },
    async run(change, body) {
      const { sql, session } = change
      if (!body.text.trim()) refuse('请先粘贴数据')
      const { found, missed } = readOpenings(body.text)
      const period = (await firstMonth(change)) ?? thisMonth()
      // A paste in which nothing can be read must not wipe out the balances that are there.
      if (body.replace && found.length) {
        await sql`delete from fin_openings where company = ${session.company}`
        await sql`delete from fin_opening_parties where company = ${session.company}`
      }
      for (const opening of found) await putOpening(change, { ...opening, period })
      await audit(change, body.replace ? '覆盖导入期初' : '追加导入期初', `${found.length} 个科目`)
      const { list: _, ...totals } = await openingsOf(change)
      return { ...totals, imported: found.length, missed: missed.length, miss_list: missed.slice(0, 50) }
    },
  },

  'POST /fin/opening/bill': { right: EDIT, run: billOpenings },
}

/** A subject that has an opening balance already gets the new one, so pasting twice doubles nothing. */
export async function putOpening(
  { sql, session }: InCompany,
  { code, debit, credit, parties, period }: Opening & { period: string },
) {
  await sql`delete from fin_opening_parties where company = ${session.company} and code = ${code}`
  for (const [who, own] of parties ?? [])
    await sql`insert into fin_opening_parties (company, code, who, debit, credit)
      values (${session.company}, ${code}, ${who}, ${own.debit}, ${own.credit})`
  await putRow(sql, 'fin_openings', { company: session.company, code }, { debit, credit }, { period })
}

export async function openingsOf(reading: InCompany) {
  const { sql, session } = reading
  const rows = await sql<Opening>`
    select code, debit, credit from fin_openings where company = ${session.company} order by code`
  const [debit, credit] = [sum(rows, (row) => row.debit), sum(rows, (row) => row.credit)]
  return {
    list: rows.map((row) => ({ code: row.code, debit: toYuan(row.debit), credit: toYuan(row.credit) })),
    period: await openedIn(reading),
    debit_total: toYuan(debit),
    credit_total: toYuan(credit),
    balanced: debit === credit,
    diff: toYuan(debit - credit),
  }
}

/**
 * Each line holds code, name, debit and credit. Lines of one subject add up, but not one that was pasted twice; headings and
 * totals are passed over.
 */
function readOpenings(text: string) {
  const found = new Map<SubjectCode, Opening>()
  const missed: string[] = []
  const read = new Set<string>()
  let isSwapped = false
  for (const line of belowTitles(linesOf(text), ([code = '']) => code.startsWith('科目'))) {
    const [coded = '', name = '', first = '', second = '', ...rest] = cellsOf(line)
    // Some programs list the credits first.
    if (/贷/.test(first) && /借/.test(second)) isSwapped = true
    const typed = narrow(coded)
    if (/^(科目|合计|总计)/.test(typed || name)) continue
    const [debitText, creditText] = isSwapped ? [second, first] : [first, second]
    // Under the standard for small enterprises, 4001 is 生产成本. A longer code is only a part of another line.
    const subject = (/^\d{4}$/.test(typed) && subjectNamed(name)) || SUBJECTS.get(typed)
    // Further cells mean that commas have cut an amount to pieces, or that the columns are others.
    const fault = rest.length
      ? '列数不对：应为代码、名称、借方、贷方，金额里的逗号请去掉'
      : read.has(line)
        ? '与前面一行完全相同，只录一次'
        : subject
          ? amountFault(debitText) || amountFault(creditText)
          : codeFault(typed)
    read.add(line)
    if (fault || !subject) {
      missed.push(`${`${typed} ${name}`.trim().slice(0, 60)}（${fault}）`)
      continue
    }
    const { code } = subject
    const sides = { debit: toCents(amountIn(debitText)), credit: toCents(amountIn(creditText)) }
    const held = found.get(code)
    const parties = held?.parties ?? new Map<string, Sides>()
    const who = DEBTS.includes(code) && name.trim() !== subject.name ? name.trim() : ''
    if (who) parties.set(who, added(sides, parties.get(who)))
    found.set(code, { code, parties, ...added(sides, held) })
  }
  return { found: [...found.values()], missed }
}

const amountIn = (text: string) => figureOf(accountedNumber(text))
const amountFault = (text: string) => Number.isNaN(amountIn(text)) && `金额「${text}」不是数字`

function codeFault(typed: string) {
  if (/^\d{4,}\s/.test(typed)) return '没有分列：代码、名称、借方、贷方之间请用制表符或逗号隔开'
  const above = typed.slice(0, 4)
  return SUBJECTS.has(above) ? `明细科目不录，只录上级科目 ${above}` : '没有这个科目代码'
}

const added = (more: Sides, to: Sides = { debit: 0, credit: 0 }): Sides => ({
  debit: to.debit + more.debit,
  credit: to.credit + more.credit,
})
