/** The register of received invoices: checking, verifying and booking them. No tax authority is asked. */
import { isEdit } from '../../../../api/edits'
import { type Finding, judged } from '../../../../api/finance/ledger/health'
import {
  ByIds,
  CheckedInvoice,
  deductible,
  type FinanceInvoice,
  type FinanceInvoicesApi,
  InvoiceDraft,
  type InvoiceFields,
  isBooked,
  TAX_RATES,
  type Verdict,
} from '../../../../api/finance/ledger/invoices'
import { plainInvoiceNo } from '../../../../api/approval/documents/invoices'
import { INVOICE, INVOICE_TYPES, type InvoiceStatus } from '../../../../api/finance/ledger/states'
import { yuan, round, sum, toCents, toYuan } from '../../../../api/money'
import { narrow } from '../../../../api/narrow'
import { ById, Id, Saving } from '../../../../api/schemas'
import { dayText, instantOf, timeText } from '../../../../api/times'
import { edited } from '../../../base/edits'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import { limitOf } from '../../../base/input'
import type { InCompany } from '../../../base/lists'
import type { Check } from '../../../base/subsystem'
import { madeIn } from '../../../base/made-in'
import { putRow } from '../../../base/rows'
import { SUPPLIER_PAYMENTS } from '../../../purchasing/hub/records'
import { EDIT, figureOf, READ } from '../requests'

export const invoiceTables = madeIn(
  8,
  `create table fin_invoices (
    company bigint not null, id bigint not null, number text not null, voucher bigint not null, data text not null,
    status bigint not null default 0, total_cents bigint not null default 0, tax_cents bigint not null default 0,
    primary key (company, id));
  create index fin_invoices_by_voucher on fin_invoices (company, voucher)`,
  // Two invoices may share 8 digits when their codes differ.
  `create index fin_invoices_by_digits on fin_invoices (company, number)`,
  // All years are summed and searched by this index alone.
  `create index fin_invoices_counted on fin_invoices (company, id, number, status, total_cents, tax_cents, voucher)`,
  // What an invoice is for: so much of a stock document, or of a voucher that was there before.
  `create table fin_invoiced (
    company bigint not null, invoice bigint not null, record bigint not null, cents bigint not null,
    primary key (company, invoice, record));
  create index fin_invoiced_by_record on fin_invoiced (company, record, cents)`,
)

/** Under this key, the payout of an expense claim is booked. */
export const claimKey = (no: string) => `payout ${no}`

const paymentNumbers = SUPPLIER_PAYMENTS.derived(({ no }) => no)

type Booking = 'GET /fin/invoice/to-book' | 'POST /fin/invoice/to-voucher'

export const invoices: Endpoints<Omit<FinanceInvoicesApi, Booking>> = {
  'GET /fin/invoice/list': {
    right: READ,
    async run(reading, { month = '', newest }) {
      const waiting = await reading.sql<{ id: number }>`select id from fin_invoices
        where company = ${reading.session.company} and status = ${INVOICE.waiting} order by id desc`
      const most = month ? ALL : limitOf(newest, ALL)
      const list = await registered(reading, { newest: most, month })
      const [total, tax] = [sum(list, (each) => each.total), toYuan(sum(list, deductible))]
      return {
        list: list.map((invoice) => ({ ...invoice, type_name: INVOICE_TYPES.get(invoice.itype)! })),
        sum: await invoiceSums(reading),
        dated: month ? { count: list.length, total, tax } : undefined,
        waiting: waiting.map(({ id }) => id),
      }
    },
  },

  'GET /fin/invoice/types': { right: READ, run: async () => ({ types: Object.fromEntries(INVOICE_TYPES) }) },

  'POST /fin/invoice/check': {
    right: READ,
    body: CheckedInvoice,
    run: (change) => verdictOn(change, change.body.id, fieldsOf(change.body)),
  },

  'POST /fin/invoice/save': {
    right: EDIT,
    body: Saving({ id: Id }, InvoiceDraft),
    async run(change, body) {
      const old = isEdit(body) ? await invoiceOf(change, body.id) : undefined
      const fields = fieldsOf(isEdit(body) ? edited<InvoiceDraft>(InvoiceDraft, old!, body) : body)
      const { errs } = await verdictOn(change, old?.id ?? 0, fields)
      if (errs.length) refuse(errs.join('\n'))
      const differs = (name: keyof InvoiceFields) => old?.[name] !== fields[name]
      if (old?.expense_id && (['itype', 'number', 'amount', 'tax'] as const).some(differs))
        refuse('发票已入账，类型、号码和金额不能修改，请先删除它的凭证')
      // A changed invoice has to be verified again.
      const invoice = unverified({ ...old, ...fields })
      if ((Object.keys(fields) as (keyof InvoiceFields)[]).some(differs)) await putInvoice(change, invoice)
      await audit(change, old ? '编辑发票' : '录入发票', `${fields.number} ${yuan(fields.total)}`)
      return { id: invoice.id }
    },
  },

  'POST /fin/invoice/del': {
    right: EDIT,
    body: ById,
    async run(change, body) {
      const { id, number, expense_id } = await invoiceOf(change, body.id)
      if (expense_id) refuse('发票已入账，请先删除它的凭证')
      await change.sql`delete from fin_invoices where company = ${change.session.company} and id = ${id}`
      await audit(change, '删除发票', number)
    },
  },

  'POST /fin/invoice/verify': {
    right: EDIT,
    body: ByIds,
    async run(change, { ids }) {
      const results: { status: InvoiceStatus }[] = []
      for (const invoice of await chosen(change, ids)) {
        const { errs, warns } = faultsOf(invoice)
        const faults = [...errs, ...warns].join('；')
        const status = faults ? INVOICE.failed : INVOICE.verified
        const verify_msg = faults || '本地校验通过（号码、查重、金额勾稽、税率），未向税局查验真伪'
        await putInvoice(change, { ...invoice, status, verify_at: timeText(), verify_msg })
        results.push({ status })
      }
      if (results.length) await audit(change, '查验发票', `${results.length} 张`)
      return { results, channel: 'local' }
    },
  },
}

function fieldsOf(typed: InvoiceDraft): InvoiceFields {
  const plain = (text: string) => narrow(text).replace(/\s/g, '').toUpperCase()
  // What is no number becomes what the check refuses.
  const yuan = (figure: number, wrong = 0) => (Number.isNaN(figure) ? wrong : round(figure))
  const amount = yuan(figureOf(typed.amount))
  const tax = yuan(figureOf(typed.tax), -amount)
  return {
    itype: typed.itype,
    code: plain(typed.code),
    number: plain(typed.number),
    idate: typed.idate,
    amount,
    tax,
    total: yuan(figureOf(typed.total, amount + tax)),
    seller: typed.seller.trim(),
    seller_taxno: plain(typed.seller_taxno),
    check_code: plain(typed.check_code),
    category: typed.category.trim(),
    applicant: typed.applicant.trim(),
  }
}

async function verdictOn(reading: InCompany, id: number, fields: InvoiceFields) {
  const verdict = faultsOf(fields)
  // Of the old kind with 8 digits, only number and code together name an invoice.
  const isSame = (code: string) => fields.number.length > 8 || !code || !fields.code || code === fields.code
  const alike = await numbered(reading, fields.number)
  if (alike.some((each) => each.id !== id && isSame(each.code)))
    verdict.errs.unshift(`发票号码 ${fields.number} 已录入过，不能重复录入`)
  return verdict
}

function faultsOf(invoice: InvoiceFields): Verdict {
  const { code, number, idate, amount, tax, total, seller_taxno, check_code } = invoice
  // The tax of an invoice with many lines may be off by a few cents.
  const hasUsualRate = TAX_RATES.some((rate) => Math.abs((amount * rate) / 100 - tax) < 0.065)
  const errs = [
    !INVOICE_TYPES.has(invoice.itype) && '请选择发票类型',
    !/^(\d{8}|\d{20})$/.test(number) && '发票号码应为 8 或 20 位数字',
    !/^(\d{10}|\d{12})?$/.test(code) && '发票代码应为 10 或 12 位数字',
    idate && !instantOf(idate) && '开票日期不是有效的日期',
    instantOf(idate) && idate > dayText() && '开票日期不能晚于今天',
    !amount && '请填写金额；红字发票填负数',
    tax * amount < 0 && '税额请填数字，正负与金额一致',
    round(amount + tax) !== total && `金额 + 税额 = ${round(amount + tax).toFixed(2)}，与价税合计不符`,
  ]
  const warns = [
    amount > 0 && tax > 0 && !hasUsualRate && `税率 ${round((tax / amount) * 100)}% 不是常见税率`,
    !idate && '未填开票日期',
    number.length === 8 && !code && '8 位号码的发票应有发票代码',
    !/^([0-9A-Z]{18})?$/.test(seller_taxno) && '销方税号应为 18 位',
    !/^(\d{20})?$/.test(check_code) && '校验码应为 20 位数字',
  ]
  const named = (faults: unknown[]) => faults.filter((fault): fault is string => Boolean(fault))
  return { errs: named(errs), warns: named(warns) }
}

export function unverified(fields: InvoiceFields): FinanceInvoice {
  const unchecked = { status: INVOICE.waiting, verify_at: '', verify_msg: '' }
  return { id: newId(), expense_id: 0, ...fields, ...unchecked }
}

export async function putInvoice({ sql, session }: InCompany, { expense_id, ...invoice }: FinanceInvoice) {
  const { id, number, status, total, tax } = invoice
  const data = JSON.stringify({ ...invoice, payment: undefined, claim: undefined })
  const amounts = { total_cents: toCents(total), tax_cents: toCents(tax) }
  const columns = { number, voucher: expense_id, status, ...amounts, data }
  await putRow(sql, 'fin_invoices', { company: session.company, id }, columns)
}

export const invoiceChecks: Check = async (reading) => {
  const { count, wait, bad } = await invoiceSums(reading)
  const open = (await openInvoices(reading)).filter((invoice) => !isBooked(invoice))
  const later = open.filter((invoice) => invoice.later).length
  const unbooked = open.length - later
  const unused: Finding | false = !count && ['na', '还没有录入发票']
  return {
    发票查验: judged(
      `${count} 张都已通过本地校验`,
      unused,
      bad && ['missing', `${bad} 张查验不符`],
      wait && ['part', `${wait} 张待查验`],
    ),
    发票入账: judged(
      later ? `${later} 张暂不入账，其余都已入账` : '都已入账',
      unused,
      unbooked && ['part', `${unbooked} 张还没有入账`],
    ),
  }
}

async function invoiceSums({ sql, session }: InCompany) {
  const states = await sql<{ status: InvoiceStatus } & Record<'count' | 'cents' | 'taxCents', number>>`
    select status, count(*) as count, cast(sum(total_cents) as bigint) as cents,
      cast(sum(tax_cents) as bigint) as "taxCents"
    from fin_invoices where company = ${session.company} group by status`
  const countOf = (wanted: InvoiceStatus) => states.find(({ status }) => status === wanted)?.count ?? 0
  return {
    count: sum(states, ({ count }) => count),
    total: sum(states, ({ cents }) => toYuan(cents)),
    tax: sum(states, ({ taxCents }) => toYuan(taxCents)),
    wait: countOf(INVOICE.waiting),
    verified: countOf(INVOICE.verified),
    bad: countOf(INVOICE.failed),
  }
}

type Stored = { voucher: number; data: string }
function fromRow({ voucher, data }: Stored): FinanceInvoice {
  return { ...JSON.parse(data), expense_id: voucher }
}

async function numbered({ sql, session }: InCompany, number: string) {
  const rows = await sql<Stored>`
    select voucher, data from fin_invoices where company = ${session.company} and number = ${number}`
  return rows.map(fromRow)
}

/** An invoice that was posted from the register. Where several share their 8 digits, the amount tells them apart. */
export async function bookedInvoice(reading: InCompany, { no, amt }: { no: string; amt: number }) {
  const alike = await numbered(reading, plainInvoiceNo(no))
  return alike.find(({ expense_id, total }) => expense_id && (alike.length === 1 || total === amt))
}

const ALL = Number.MAX_SAFE_INTEGER

/**
 * The newest so many of those with these ids that are dated in the month, each with the payment order or the paid claim that uses it.
 * Those don't know the code that belongs to a number of 8 digits.
 */
async function registered(
  reading: InCompany,
  { newest = ALL, month = '', from = 0, to = ALL, booked = ALL },
): Promise<FinanceInvoice[]> {
  const dated = /^\d{4}-\d\d$/.test(month) ? `%"idate":"${month}-%` : '%'
  const rows = await reading.sql<Stored & { used: string | null; payout: number | null }>`
    select invoice.voucher, data, used, payout.id as payout from fin_invoices as invoice
    left join used_invoices as own on own.company = invoice.company and no = number
      and (round(amt * 100) = total_cents or 1 = (
        select count(*) from fin_invoices as other where other.company = own.company and other.number = no))
    left join fin_vouchers as payout on payout.company = own.company and source_key = ${claimKey('')} || used
    where invoice.company = ${reading.session.company} and invoice.id between ${from} and ${to}
      and voucher <= ${booked} and data like ${dated} order by invoice.id desc limit ${newest}`
  const payments = new Set(await paymentNumbers(reading))
  return rows.map(({ used, payout, ...row }) => {
    const use = used && payments.has(used) ? { payment: used } : payout && { claim: used! }
    return { ...fromRow(row), ...use }
  })
}

/** The newest ones that have a voucher. */
export async function bookedLately({ sql, session }: InCompany) {
  const rows = await sql<Stored>`select voucher, data from fin_invoices
    where company = ${session.company} and voucher > 0 order by id desc limit 4000`
  return rows.map(fromRow)
}

/** Those without a voucher of their own. */
export const openInvoices = (reading: InCompany) => registered(reading, { booked: 0 })

/** The invoices of these ids that are still there, newest first. */
export async function chosen(reading: InCompany, ids: number[]) {
  const all = await registered(reading, { from: Math.min(ALL, ...ids), to: Math.max(0, ...ids) })
  return all.filter(({ id }) => ids.includes(id))
}

const invoiceOf = async (reading: InCompany, id: number) =>
  (await chosen(reading, [id]))[0] ?? refuse('发票不存在，可能已被删除')
