/** 入账: what each open invoice is for, and the one voucher that books them. */
import {
  type FinanceInvoice,
  type FinanceInvoicesApi,
  InvoicesToBook,
  isBookable,
  type Uses,
} from '../../../api/finance/ledger/invoices'
import { expenseSubject } from '../../../api/finance/ledger/subjects'
import { sum, toYuan, yuan } from '../../../api/money'
import { audit } from '../../base/audit'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { ITEMS } from '../expenses/records'
import { knownOf } from './invoice-facts'
import { paidBefore, refuseGone, withPurposes } from './invoice-purposes'
import { chosen, openInvoices, putInvoice } from './invoices'
import { linesFor } from './purchase-invoices'
import { EDIT } from './requests'
import { postVoucher, type VoucherLine } from './vouchers'

type Own = 'GET /fin/invoice/to-book' | 'POST /fin/invoice/to-voucher'

export const invoiceBooking: Endpoints<Pick<FinanceInvoicesApi, Own>> = {
  'GET /fin/invoice/to-book': {
    right: EDIT,
    async run(reading) {
      const open = (await openInvoices(reading)).filter(isBookable)
      const { all, now: _, ...figures } = await toBook(reading, open, usesIn(reading.query.uses))
      const list = all.map(({ invoice: { id, number, seller, total }, purposes, purpose }) => {
        const choices = purposes.map(({ key, text }) => ({ key, text }))
        return { id, number, seller, total, purposes: choices, chosen: purpose.key }
      })
      return { list, ...figures }
    },
  },

  'POST /fin/invoice/to-voucher': {
    right: EDIT,
    body: InvoicesToBook,
    async stands(change) {
      const open = await openOnes(change)
      if (!open.length) return undefined
      const { newest, pays } = await toBook(change, open, change.body.uses)
      const isNewer = newest > change.body.seen.newest
      return { newest, pays, why: isNewer ? '刚有新的付款登记' : `这次要付的金额变为 ${yuan(pays)}` }
    },
    async run(change) {
      const { all, now, pays: total } = await toBook(change, await openOnes(change), change.body.uses)
      refuseGone(all)
      const [first] = now
      if (!first) return { created: 0, vno: '', total: 0, msg: all[0]?.purpose.text ?? '无可入账发票' }
      const lines: VoucherLine[] = []
      for (const { invoice, purpose } of now) lines.push(...(await linesFor(change, invoice, purpose)))
      const { number, id } = first.invoice
      const head = { source: 'expense', attach: now.length, names: { invoice: id }, seen: true } as const
      const summary = `发票入账 ${number}${now.length > 1 ? ` 等 ${now.length} 张` : ''}`
      const posted = lines.length ? await postVoucher(change, { ...head, summary, lines }) : undefined
      for (const { invoice, purpose } of now) {
        const paidBy = purpose.paid?.voucher ?? 0
        // What was paid with no tax to deduct is booked by its payment.
        const isOwn = lines.some((line) => line.invoice === invoice.id)
        const expense_id = isOwn ? posted!.id : paidBy
        await putInvoice(change, { ...invoice, expense_id, taxOnly: !purpose.pays })
        await change.sql`update fin_invoices set paid_by = ${paidBy}, paid_cents = ${paidBefore(invoice, purpose)}
          where company = ${change.session.company} and id = ${invoice.id}`
      }
      const vno = posted?.vno ?? first.purpose.paid!.vno
      await audit(change, '发票入账', `${now.length} 张 ${vno}`)
      return { created: now.length, vno, total, msg: '' }
    },
  },
}

const openOnes = async (change: InCompany & { body: { ids: number[] } }) =>
  (await chosen(change, change.body.ids)).filter(isBookable)

/** What these invoices are for, which of them are booked now, and how much is paid and deducted with them. */
async function toBook(reading: InCompany, invoices: FinanceInvoice[], uses?: Uses) {
  const subjects = new Map((await ITEMS.all(reading)).map(({ id, subject }) => [id, subject]))
  const expenseOn = ({ itemId = 0, category }: FinanceInvoice) =>
    subjects.get(itemId) ?? expenseSubject(category)
  const all = withPurposes(invoices, await knownOf(reading, invoices, expenseOn), uses)
  const now = all.filter(({ purpose }) => !purpose.waits)
  const payments = all.flatMap(({ purposes }) => purposes.map(({ paid }) => paid?.voucher ?? 0))
  return {
    all,
    now,
    newest: payments.reduce((one, other) => Math.max(one, other), 0),
    // What was paid ahead has left the bank already.
    pays: toYuan(sum(now, ({ purpose: { pays, ahead } }) => pays - (ahead?.cents ?? 0))),
    tax: toYuan(sum(now, ({ purpose }) => purpose.tax)),
    waiting: all.length - now.length,
  }
}

function usesIn(text = '{}'): Uses {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}

/** The tax of an invoice was taken off what this voucher has paid. */
export async function refuseIfTaxed({ sql, session }: InCompany, voucher: number) {
  const [taxed] = await sql<{ number: string }>`select number from fin_invoices
    where company = ${session.company} and paid_by = ${voucher} and voucher <> ${voucher}`
  if (taxed) refuse(`发票 ${taxed.number} 已按这笔付款入账，请先删除它的凭证`)
}
