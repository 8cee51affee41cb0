/** 入账: what each open invoice is for, and the one voucher that books them. */
import {
  type FinanceInvoice,
  type FinanceInvoicesApi,
  InvoicesToBook,
  isBookable,
} from '../../../../api/finance/ledger/invoices'
import { groupBy } from '../../../../api/groups'
import { sum, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { closingDay, monthBefore, thisMonth } from '../../../../api/times'
import { audit, type Endpoints, refuse } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import type { InCompany } from '../../../base/lists'
import { countOn } from '../../../base/same-event'
import { firstMonth, isClosed } from '../balances'
import { costOrders } from '../later-costs'
import { factsFor } from './facts'
import { paymentsTo, proposalsFor } from './proposals'
import { chosen, openInvoices, putInvoice } from './invoices'
import { linesFor, taxOf } from './purchase-invoices'
import { EDIT } from '../requests'
import { postVoucher } from '../vouchers'
import type { VoucherLine } from '../voucher-draft'

type Own = 'GET /fin/invoice/to-book' | 'POST /fin/invoice/to-voucher'

export const invoiceBooking: Endpoints<Pick<FinanceInvoicesApi, Own>> = {
  'GET /fin/invoice/to-book': {
    right: EDIT,
    async run(reading, { uses, paid, month }) {
      const open = (await openInvoices(reading)).filter(isBookable)
      const choices = { uses: choicesIn(uses), paid: choicesIn(paid), month }
      const { all, now: _, ...figures } = await toBook(reading, open, choices)
      const last = await lastMonth(reading)
      const isOfLast = ({ idate }: FinanceInvoice) => idate && idate.slice(0, 7) <= last
      const list = all.map((each) => {
        const { id, number, seller, total } = each.invoice
        // What a claim or 采购付款 has paid needs no choice.
        const isPaid = each.purposes.some((purpose) => purpose.isPaid)
        const { offered, open: own } = each.seller
        const gapOf = ({ cents }: { cents: number }) => Math.abs(cents - each.cents)
        // Of everybody's, those that cost about as much. Who never enters invoices has thousands without one.
        const near = offered.toSorted((one, other) => gapOf(one) - gapOf(other)).slice(0, 200)
        const inTurn = own.length ? offered.slice(0, 1000) : near
        const deliveries = (isPaid ? [] : inTurn).map(({ key, text, cents }) => {
          return { key, text: `${text} ${yuan(toYuan(cents))}` }
        })
        const purposes = each.purposes.map(({ key, text }) => ({ key, text }))
        const { key: chosen, isSure = false, waits = false } = each.purpose
        return { id, number, seller, total, deliveries, purposes, chosen, isSure, waits }
      })
      return { list, lastMonth: open.some(isOfLast) ? last : undefined, ...figures }
    },
  },

  'POST /fin/invoice/to-voucher': {
    right: EDIT,
    body: InvoicesToBook,
    async stands(change, body) {
      const open = await openOnes(change)
      if (!open.length) return undefined
      const { newest, pays } = await toBook(change, open, body)
      const isNewer = newest > body.seen.newest
      return { newest, pays, why: isNewer ? '刚有新的付款登记' : `这次要付的金额变为 ${yuan(pays)}` }
    },
    async run(change, body) {
      const { month } = body
      if (month && month !== (await lastMonth(change))) refuse(`${month} 已结转损益，发票请记入本月`)
      if (month) countOn(change, closingDay(month))
      const { all, now, pays } = await toBook(change, await openOnes(change), body)
      // Two people may have chosen one delivery for two invoices, or somebody has deleted an entry since.
      const gone = all.find(({ isGone }) => isGone)
      if (gone) refuse(`发票 ${gone.invoice.number} 所选的用途已由另一张发票占用，请另选`)
      for (const { invoice, purpose } of all)
        if (purpose.key === 'later') await putInvoice(change, { ...invoice, later: newId() })
      const [first] = now
      if (!first)
        return { created: 0, vno: '', total: 0, pays: 0, msg: all[0]?.purpose.text ?? '无可入账发票' }
      const lines: VoucherLine[] = []
      for (const each of now) lines.push(...(await linesFor(change, each)))
      const { number, id } = first.invoice
      const head = { source: 'expense', attach: now.length, names: { invoice: id }, seen: true } as const
      const summary = `发票入账 ${number}${now.length > 1 ? ` 等 ${now.length} 张` : ''}`
      const { id: expense_id, vno } = await postVoucher(change, { ...head, summary, lines })
      await costOrders(change, lines)
      for (const { invoice, isOwed: owed, purpose } of now) {
        await putInvoice(change, { ...invoice, expense_id, owed, later: undefined })
        // So much of these entries has its invoice now.
        for (const { voucher, cents } of purpose.items)
          if (voucher)
            await change.sql`insert into fin_invoiced (company, invoice, record, cents)
              values (${change.session.company}, ${invoice.id}, ${voucher}, ${cents})`
      }
      await audit(change, '发票入账', `${now.length} 张 ${vno}`)
      const total = sum(now, (each) => each.invoice.total)
      return { created: now.length, vno, total, pays, msg: '' }
    },
  },
}

const openOnes = async (change: InCompany & { body: { ids: number[] } }) =>
  (await chosen(change, change.body.ids)).filter(isBookable)

/** The month before this one, while its books are open. */
async function lastMonth(reading: InCompany) {
  const month = monthBefore(thisMonth())
  const isOpen = month >= ((await firstMonth(reading)) ?? thisMonth()) && !(await isClosed(reading, month))
  return isOpen ? month : ''
}

/** What these invoices are for, which of them are booked now, and how much is paid and deducted with them. */
async function toBook(
  reading: InCompany,
  open: FinanceInvoice[],
  { uses, paid = {}, month = thisMonth() }: Pick<InvoicesToBook, 'uses' | 'paid' | 'month'>,
) {
  const invoices = open.filter(({ idate }) => idate.slice(0, 7) <= month)
  const facts = await factsFor(reading, invoices, month, uses)
  const { all, taken } = proposalsFor(invoices, facts, uses)
  // One firm may send its invoices under several names.
  const sellers = [...groupBy(all, ({ seller }) => foldedName(seller.name)).values()].map((own) => {
    const names = own.map(({ invoice }) => foldedName(invoice.seller))
    const choice = names.map((name) => paid[name]).find(Boolean)
    return {
      seller: names[0]!,
      invoices: own.map(({ invoice }) => invoice.id),
      ...paymentsTo(own, taken, choice),
    }
  })
  const now = all.filter(({ purpose }) => !purpose.waits)
  const offered = all.flatMap(({ purposes }) => purposes.flatMap(({ items }) => items))
  return {
    all,
    now,
    sellers,
    newest: Math.max(0, ...offered.map(({ voucher = 0 }) => voucher)),
    pays: toYuan(sum(now, (each) => each.pays)),
    tax: toYuan(sum(now, ({ invoice, purpose }) => taxOf(invoice, purpose))),
    waiting: all.length - now.length,
  }
}

function choicesIn(text = '{}'): Record<string, string> {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}

/** The tax of an invoice was taken off what this voucher has paid. */
export async function refuseIfTaxed({ sql, session }: InCompany, voucher: number) {
  const [taxed] = await sql<{ number: string }>`select number from fin_invoices
    where company = ${session.company} and voucher <> ${voucher} and id in (
      select invoice from fin_invoiced where company = ${session.company} and record = ${voucher})`
  if (taxed) refuse(`发票 ${taxed.number} 已按这笔付款入账，请先删除它的凭证`)
}
