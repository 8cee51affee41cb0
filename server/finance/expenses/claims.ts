/** The hub's claims. Passing one charges its budget and books its voucher, all in one step. */
import { SEES_BUDGETS, BUDGETING } from '../../../api/finance/expenses/duties'
import { PAYING } from '../../../api/purchasing/duties'
import { notify } from '../../messaging/notices'
import { whoSeesTo } from '../../org/people'
import { type ApprovalDocument, DOCUMENT_STATES, stateOf } from '../../../api/approval/documents/record'
import type { Placed } from '../../../api/finance/expenses/budgets'
import {
  ClaimPlace,
  type ClaimsApi,
  type Expense,
  ExpenseDecision,
  type Expenses,
  NewExpense,
  type OwnClaim,
} from '../../../api/finance/expenses/claims'
import { CLAIM_STATES, isAt } from '../../../api/finance/expenses/rules'
import { expenseSubject, PAYABLE, type SubjectCode, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { round, toCents, toYuan, yuan } from '../../../api/money'
import { bareName } from '../../../api/names'
import { DAY, dayText, instantOf } from '../../../api/times'
import { claimedAmount, filledIn } from '../../approval/documents/claim-figures'
import { claimDocuments } from '../../approval/documents/store'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { holds, mayDecideOn, notDecidedBy } from '../../base/caller'
import { states, firstIdAt, newId } from '../../base/database'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import type { Waiting } from '../../base/subsystem'
import { isClosed } from '../ledger/balances'
import { claimKey } from '../ledger/invoices/invoices'
import { postVoucher } from '../ledger/vouchers'
import type { Posting, VoucherLine } from '../ledger/voucher-draft'
import {
  BUDGETS,
  calendarOf,
  findBudget,
  ITEMS,
  mostOf,
  namesToday,
  nextClaim,
  placeNamed,
  tellFiler,
} from './records'

const WAITING = states(DOCUMENT_STATES, 'waits')

/** A claim as it is stored. */
interface Row extends Omit<Expense, 'amt' | 'by'> {
  id: number
  dept_id: number
  item_id: number
  cents: number
  by_id: number
  by_name: string
}

/** An expense is claimed within so many milliseconds by both ways. */
const NEAR = 7 * DAY

/** A budget that was deleted has no claims left. */
const NOWHERE = { deptId: -1, itemId: -1 }

export const claims: Endpoints<ClaimsApi> = {
  'GET /expense/claims': {
    right: SEES_BUDGETS,
    async run(reading, query) {
      const { dept = '', item = '', year = '' } = query
      const budgets = (await BUDGETS.all(reading)).map(await namesToday(reading))
      const place = item ? (budgets.find(isAt({ dept, item })) ?? NOWHERE) : undefined
      return expensesOf(reading, place, mostOf(query), year || String(calendarOf(reading).year))
    },
  },

  'GET /expense/mine': {
    right: 'member',
    async run(reading) {
      const { sql, session } = reading
      const [rows, documents, named] = await Promise.all([
        sql<Row>`
          select * from expense_claims where company = ${session.company} and by_id = ${session.user} order by id`,
        claimDocuments(reading, ownDocument, session.user),
        expensesNamed(reading),
      ])
      // A document that was paid has charged its budget by a row of its own.
      const filed = new Set(documents.map(({ no }) => no))
      const own = rows.filter(({ no }) => !filed.has(no)).map(named)
      const claims: OwnClaim[] = [...own, ...documents.toReversed()]
      return claims.sort((one, other) => one.date.localeCompare(other.date))
    },
  },

  'POST /expense/claim': {
    right: BUDGETING,
    body: NewExpense,
    async run(change, body) {
      const { sql, session } = change
      const cents = toCents(body.amt) || refuse('请填写金额')
      const { deptId, dept, itemId, item } = await placeNamed(change, body)
      const id = await nextClaim(change)
      const no = monthly('FY')(id)
      await sql`insert into expense_claims (company, id, no, date, dept, dept_id, item, item_id, cents, by_id, by_name, memo, st,
          passed_on)
        values (${session.company}, ${id}, ${no}, ${dayText()}, ${dept}, ${deptId}, ${item}, ${itemId}, ${cents},
          ${session.user}, ${bareName(session.name)}, ${body.memo.trim() || '—'}, '待审批', '')`
      return { no }
    },
  },

  'POST /expense/claim/decide': {
    right: BUDGETING,
    body: ExpenseDecision,
    async passes({ sql, session }, body) {
      const [row] = await sql<Row>`
        select by_id from expense_claims where company = ${session.company} and no = ${body.no}`
      return body.act === 'pass' ? row?.by_id : undefined
    },
    async run(change, body) {
      const { sql, session } = change
      const row = await claimOf(change, body.no)
      if (!stateOf(row.st).waits) refuse(`该报销单${row.st}，不能重复审批`)
      const passes = body.act === 'pass'
      const day = dayText()
      await sql`update expense_claims set st = ${passes ? '已通过' : '已驳回'}, passed_on = ${passes ? day : ''}
        where company = ${session.company} and id = ${row.id}`
      const amount = yuan(toYuan(row.cents))
      await tellFiler(change, row.by_id, '费控', passes, `${row.no} · ${row.item} ${amount}`, row.no)
      if (!passes) return {}
      const payers = (await whoSeesTo(change, PAYING)).filter((id) => id !== session.user && id !== row.by_id)
      const toPay = `${row.no} · ${row.by_name} ${amount}`
      await notify(change, payers, '💵 报销已通过，请付款', toPay, '费控', row.no)
      await charge(change, row)
      return { vno: await bookClaim(change, row, day) }
    },
  },

  'POST /expense/claim/correct': {
    right: BUDGETING,
    body: ClaimPlace,
    async run(change, body) {
      const { sql, session } = change
      const row = await claimOf(change, body.no)
      if (!stateOf(row.st).passed) refuse(`该报销单${row.st}，不能更正`)
      const before = (await expensesNamed(change))(row)
      const { deptId: dept_id, dept, itemId: item_id, item } = await placeNamed(change, body)
      if (dept_id === row.dept_id && item_id === row.item_id) return
      await sql`update expense_claims set dept = ${dept}, dept_id = ${dept_id}, item = ${item}, item_id = ${item_id}
        where company = ${session.company} and id = ${row.id}`
      await charge(change, { ...row, cents: -row.cents })
      await charge(change, { ...row, dept_id, item_id })
      const about = `${row.no} ${before.dept} ${before.item} → ${dept} ${item}`
      const code = await subjectOf(change, item_id, item)
      await moveCost(change, row.no, { code, dept, memo: item }, about)
      await audit(change, '更正报销', about)
    },
  },
}

async function claimOf({ sql, session }: InCompany, no: string) {
  const [row] = await sql<Row>`select * from expense_claims where company = ${session.company} and no = ${no}`
  return row ?? refuse('报销单不存在')
}

/** A claim is booked under this key; with a number behind it, what has moved its cost. */
const movedKey = (no: string) => `claim ${no}`

/** What the vouchers of a claim and of its invoice hold as its expense, the oldest first. */
export function costsOf({ sql, session: { company } }: InCompany, no: string) {
  const [own, paid] = [movedKey(no), claimKey(no)]
  return sql<{ vdate: string; code: SubjectCode; dept: string; memo: string; cents: number }>`
    with meant as (
      select company, id, 0 as invoice from fin_vouchers where company = ${company}
        and (source_key between ${own} and ${`${own}!`} or source_key between ${paid} and ${`${paid}!`})
      union all select company, voucher, id from fin_invoices where company = ${company} and number in (
        select no from used_invoices where company = ${company} and used = ${no}))
    select vdate, code, dept, memo, cast(sum(debit) as bigint) as cents
    from meant join fin_vouchers as voucher on voucher.company = meant.company and voucher.id = meant.id
    join fin_lines as line on line.company = meant.company and line.voucher = meant.id and line.invoice = meant.invoice
    where debit <> 0 and code not in (${PAYABLE}, ${TAX_PAYABLE})
    group by vdate, code, dept, memo having sum(debit) <> 0 order by vdate`
}

/** It goes over to another account or department: on the day of each, or today where that month's result is carried over. */
async function moveCost(change: Posting, no: string, to: Omit<VoucherLine, 'debit'>, about: string) {
  for (const { vdate, cents, ...from } of await costsOf(change, no))
    await postVoucher(change, {
      source: 'expense',
      key: `${movedKey(no)} ${newId()}`,
      date: (await isClosed(change, vdate.slice(0, 7))) ? dayText() : vdate,
      summary: `更正 ${about}`,
      lines: [
        { ...from, debit: -cents },
        { ...to, debit: cents },
      ],
      seen: true,
    })
}

async function subjectOf(reading: InCompany, id: number, name: string) {
  return (await ITEMS.get(reading, id))?.subject ?? expenseSubject(name)
}

function ownDocument(doc: ApprovalDocument): OwnClaim {
  const { no, at, dept, by, st } = doc
  const item = filledIn(doc, '费用科目') || filledIn(doc, '报销类型') || '费用报销'
  const amt = claimedAmount(doc, '报销金额')
  return {
    no,
    date: at.slice(0, 10),
    dept,
    item,
    amt,
    by,
    memo: filledIn(doc, '报销事由'),
    st,
    isDocument: true,
  }
}

/** The demonstration's usage is a stored figure. Any other company's is the sum of its passed claims. */
async function charge(change: InCompany, { dept_id: deptId, item_id: itemId, cents }: Row) {
  const row = isDemoCompany(change) && (await findBudget(change, { deptId, itemId }))
  if (!row) return
  const { year } = calendarOf(change)
  await BUDGETS.put(change, {
    ...row,
    used: { ...row.used, [year]: round((row.used[year] ?? 0) + toYuan(cents)) },
  })
}

async function bookClaim(change: Posting, row: Row, date: string) {
  const { no, cents, by_name, memo } = row
  const { dept, item } = (await expensesNamed(change))(row)
  const code = await subjectOf(change, row.item_id, item)
  const { vno } = await postVoucher(change, {
    source: 'expense',
    key: movedKey(no),
    date,
    summary: `${memo}（${by_name}）`,
    names: { claim: no },
    lines: [
      { code, debit: cents, dept, memo: item },
      { code: '1001', credit: cents, memo: '现金支付' },
    ],
  })
  return vno
}

/**
 * Without a place, the claims of the whole company. A budget's belong to the year that they have charged, or would charge
 * today.
 */
async function expensesOf(
  reading: Acting,
  place: Pick<Placed, 'deptId' | 'itemId'> | undefined,
  most: number,
  year: string,
): Promise<Expenses> {
  const { sql, session } = reading
  const { deptId, itemId } = place ?? { deptId: 0, itemId: 0 }
  const everywhere = place ? 0 : 1
  // The demonstration's only year stands still, while its claims move on.
  const during = isDemoCompany(reading) ? '%' : `${year}-%`
  const rows: Row[] = []
  const totals = {} as Expenses['totals']
  for (const st of CLAIM_STATES) {
    const today = stateOf(st).waits ? dayText() : ''
    const newest = await sql<Row>`select * from expense_claims
      where company = ${session.company} and st = ${st} and (${everywhere} = 1 or (dept_id = ${deptId} and item_id = ${itemId}
        and coalesce(nullif(${today}, ''), nullif(passed_on, ''), date) like ${during}))
      order by id desc limit ${most}`
    for (const row of newest) rows.push(row)
    const [total] = await sql<{ count: number; cents: number }>`
      select count(*) as count, cast(coalesce(sum(cents), 0) as bigint) as cents from expense_claims
      where company = ${session.company} and st = ${st} and (${everywhere} = 1 or (dept_id = ${deptId} and item_id = ${itemId}
        and coalesce(nullif(${today}, ''), nullif(passed_on, ''), date) like ${during}))`
    totals[st] = { count: total!.count, amt: toYuan(total!.cents) }
  }
  const named = await expensesNamed(reading)
  const alike = await claimedAlike(reading, rows)
  const list = rows
    .sort((a, b) => b.id - a.id)
    .map((row) => ({
      ...named(row),
      alike: alike(row),
      ...(!mayDecideOn(session, row.by_id) && { own: true as const }),
    }))
  return { list, totals, documents: place ? undefined : await waitingDocuments(reading) }
}

/** Documents whose invoice a later claim repeats are left out, since that claim counts already. */
async function waitingDocuments({ sql, session }: InCompany) {
  const [all] = await sql<{ count: number; cents: number }>`
    select count(*) as count, cast(coalesce(sum(cents), 0) as bigint) as cents from claim_figures
    where company = ${session.company} and st in ${WAITING} and handed_on = 0`
  return { count: all!.count, amt: toYuan(all!.cents) }
}

/** Answers a function that finds an employee's document beside a claim that waits. */
async function claimedAlike({ sql, session }: InCompany, rows: readonly Row[]) {
  const waiting = rows.filter(({ st }) => stateOf(st).waits)
  const first = Math.min(...waiting.map(({ date }) => instantOf(date)))
  const documents = waiting.length
    ? await sql<{ no: string; by: string; at: number; cents: number }>`
        select no, by_name as by, started_at as at, cents from claim_figures as figures
        join approval_documents as document on document.company = figures.company and document.id = doc
        where figures.company = ${session.company} and doc >= ${firstIdAt(first - NEAR)} and handed_on = 0
          and figures.st in ${states(DOCUMENT_STATES, 'takes')}`
    : []
  return ({ date, cents, st }: Row) => {
    const isNear = (at: number) => Math.abs(at - instantOf(date)) < NEAR
    const found = stateOf(st).waits && documents.findLast((each) => each.cents === cents && isNear(each.at))
    return found ? { no: found.no, by: found.by, date: dayText(0, found.at) } : undefined
  }
}

/** Answers a function that makes a claim of its row, with the names that its department and item have today. */
async function expensesNamed(reading: InCompany) {
  const called = await namesToday(reading)
  return ({ no, date, dept, dept_id, item, item_id, cents, by_name, memo, st }: Row): Expense => {
    const names = called({ deptId: dept_id, dept, itemId: item_id, item })
    return { no, date, dept: names.dept, item: names.item, amt: toYuan(cents), by: by_name, memo, st }
  }
}

export const waitingClaims: Waiting<'expense'> = {
  type: 'expense',
  icon: '💰',
  name: '费用报销',
  title: '费控中心的报销单，通过后计入预算并生成凭证',
  sub: '有费用报销等待审批',
  right: SEES_BUDGETS,
  async find(reading, most) {
    const { sql, session } = reading
    if (!holds(session, 'fin.edit')) return { count: 0, items: [] }
    const rows = await sql<Row & { count: number }>`select *, count(*) over () as count from expense_claims
      where company = ${session.company} and st in ${WAITING} and by_id <> ${notDecidedBy(session)}
      order by id limit ${most}`
    if (!rows.length) return { count: 0, items: [] }
    return { count: rows[0]!.count, items: rows.map(await expensesNamed(reading)) }
  },
}
