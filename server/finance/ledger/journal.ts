/** The list of a month's vouchers, and writing, changing and deleting one by hand. */
import { isEdit } from '../../../api/edits'
import {
  type Voucher,
  NewVoucher,
  VoucherFields,
  type VouchersApi,
} from '../../../api/finance/ledger/vouchers'
import { CASH_SUBJECTS, SUBJECTS, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { groupBy } from '../../../api/groups'
import { sum, toYuan } from '../../../api/money'
import { ById, Id, Saving } from '../../../api/schemas'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { correctSpent } from '../expenses/records'
import { writeOff } from '../../sales/orders/receivables/receipts'
import { ACCUMULATED_DEPRECIATION } from './assets/depreciation'
import { openedIn } from './balances'
import { refuseIfTaxed } from './invoices/booking'
import { noteWaived, uncorrect } from './invoices/purchase-invoices'
import { costOrders } from './later-costs'
import { withParties } from './names'
import { taxMemo } from './parties'
import { checkedPeriod, EDIT, figureOf, READ, typedCents } from './requests'
import { billsMeant, bookedBy } from './typed-bills'
import { freeBooked, linesOf, postVoucher, removeVoucher, replaceVoucher } from './vouchers'
import type { Posting, StoredLine, VoucherDraft, VoucherLine } from './voucher-draft'

type Head = Pick<Voucher, 'id' | 'vno' | 'vdate' | 'source' | 'summary' | 'attach'>

/**
 * What `edit` needs beyond the head: `period` is the month before the change, and `names` is JSON
 * text that has to be parsed before use.
 */
interface Stored extends Head {
  period: string
  source_key: string | null
  names: string
}

export const journal: Endpoints<VouchersApi> = {
  'GET /fin/subjects': {
    right: READ,
    run: async () => ({ list: [...SUBJECTS.values()].map(({ code, name }) => ({ code, name })) }),
  },

  // Every company has the whole chart from its first day, so there is never a subject to add.
  'POST /fin/subject/init': { right: EDIT, run: async () => ({ total: SUBJECTS.size }) },

  'GET /fin/voucher/list': {
    right: READ,
    async run({ sql, session: { company } }, query) {
      const period = checkedPeriod(query.period)
      const heads = await sql<Head>`
        select id, vno, vdate, source, summary, attach from fin_vouchers
        where company = ${company} and period = ${period} order by vdate desc, id desc`
      // One query fetches the whole month's lines, which are then grouped by voucher, so the list
      // needs no query per voucher.
      const lines = await sql<
        StoredLine & { voucher: number }
      >`select voucher, code, debit, credit from fin_lines
        where company = ${company} and period = ${period} order by place`
      const linesOf = groupBy(lines, ({ voucher }) => voucher)
      const list = heads.map((head) => {
        // A voucher without lines still shows up, with no items and equal totals.
        const own = linesOf.get(head.id) ?? []
        const [debit, credit] = [sum(own, (line) => line.debit), sum(own, (line) => line.credit)]
        const items = own.map((line) => ({
          subject_code: line.code,
          subject_name: SUBJECTS.get(line.code)!.name,
          debit: toYuan(line.debit),
          credit: toYuan(line.credit),
        }))
        // Balance is compared on the stored cents, before the conversion to yuan.
        return { ...head, items, debit: toYuan(debit), credit: toYuan(credit), balanced: debit === credit }
      })
      return { list }
    },
  },

  'POST /fin/voucher': {
    right: EDIT,
    body: Saving({ id: Id }, NewVoucher),
    // Creating and editing share this path. An edit is laid over the stored fields first, so
    // `draftOf` checks a complete voucher either way.
    async run(change, body) {
      const old = isEdit(body) ? await storedVoucher(change, body.id) : undefined
      const draft = draftOf(
        isEdit(body) ? edited<NewVoucher>(VoucherFields, await fieldsOf(change, old!), body) : body,
      )
      // `draftOf` replaces an empty date with the first of the period, so an edit that clears the
      // date would otherwise move the voucher there unasked.
      if (isEdit(body) && body.now.vdate === '') refuse('请填写凭证日期')
      const begin = await openedIn(change)
      // Months are compared as text, which works because year and zero-padded month sort by time:
      // 2024-02 comes before 2024-03.
      if (draft.date.slice(0, 7) < begin) refuse(`账簿从 ${begin} 开始，此前的金额已在期初余额中`)
      const known = await withParties(change, draft.summary, draft.lines)
      // The tax memo is worked out from all lines of the voucher, so this has to follow
      // `withParties`.
      draft.lines = known.map((line) =>
        line.code === TAX_PAYABLE ? { ...line, memo: taxMemo(line, known) } : line,
      )
      const bills = old ? [] : await billsMeant(change, known)
      // This gets the old period, since the edit may move the voucher to another month.
      if (old) await uncorrect(change, old.id, old.period)
      const { id, vno, joined } = await (old ? edit(change, old, draft) : postVoucher(change, draft))
      await bookedBy(change, bills, id)
      const lost = joined ? [] : await writeOff(change, id, draft)
      if (!joined) await noteWaived(change, id, draft)
      await audit(change, old ? '修改凭证' : '新建凭证', `${vno} ${draft.summary}`)
      return { id, vno, lost }
    },
  },

  'POST /fin/voucher/del': {
    right: EDIT,
    body: ById,
    async run(change, body) {
      const { id, vno, summary, period } = await storedVoucher(change, body.id)
      await refuseIfTaxed(change, id)
      // The lines must be read before the voucher is removed, because `costOrders` needs them
      // afterwards.
      const lines = await linesOf(change, id)
      await removeVoucher(change, id)
      await freeBooked(change, id, period)
      await costOrders(change, lines)
      await audit(change, '删除凭证', `${vno} ${summary}`)
    },
  },
}

/**
 * Turns typed fields into a draft in cents, refusing unknown subjects. The source is `manual`
 * here; `edit` puts the old one back.
 */
function draftOf({ period, vdate, attach, summary, items }: NewVoucher) {
  const count = figureOf(attach)
  if (!Number.isInteger(count) || count < 0) refuse('附件张数请填整数')
  const date = vdate || `${period}-01`
  checkedPeriod(date.slice(0, 7))
  const lines: VoucherLine[] = items.map(({ code, debit, credit }) => ({
    code: SUBJECTS.get(code)?.code ?? refuse(`科目不存在：${code}`),
    debit: typedCents(debit, '借方'),
    credit: typedCents(credit, '贷方'),
  }))
  return { source: 'manual', date, summary: summary.trim(), attach: count, lines } satisfies VoucherDraft
}

/** The voucher keeps its source. What a register has booked with it may move to other accounts, but not change. */
async function edit(change: Posting, old: Stored, draft: ReturnType<typeof draftOf>) {
  // The matching of memos further down takes lines out of this array, so every comparison with the
  // old voucher must come before it.
  const before = await linesOf(change, old.id)
  // Compares totals, not single lines: 100 split into 60 and 40 on the same subject counts as
  // unchanged.
  const differs = (figure: (line: VoucherLine) => number) => sum(before, figure) !== sum(draft.lines, figure)
  if (old.source === 'depreciation') {
    // Just the net credit to accumulated depreciation is held fixed, so the cost side may move to
    // other accounts.
    const written = differs(({ code, debit = 0, credit = 0 }) =>
      code === ACCUMULATED_DEPRECIATION ? credit - debit : 0,
    )
    if (written || !draft.date.startsWith(old.period))
      refuse('折旧凭证的金额和月份不能修改，请删除后重新计提')
  }
  if (differs(({ credit = 0 }) => credit) && before.some(({ invoice }) => invoice))
    refuse('发票凭证的金额不能修改，请删除后重新入账')
  // Subject and net amount identify a line: a debit of 500 cents ends in 500, a credit in -500.
  const moved = ({ code, debit = 0, credit = 0 }: VoucherLine) => `${code} ${debit - credit}`
  const kept = new Set(draft.lines.map(moved))
  // Lines on cash subjects are left out, so choosing another bank or cash account doesn't count as
  // a change here.
  const isOther = before.some((line) => !CASH_SUBJECTS.includes(line.code) && !kept.has(moved(line)))
  // The tax total is compared as well, because a tax line added beside unchanged old lines
  // wouldn't show in `isOther`.
  if (isOther || differs(({ code, debit = 0, credit = 0 }) => (code === TAX_PAYABLE ? debit - credit : 0)))
    await refuseIfTaxed(change, old.id)

  // What an expense has spent of its budget goes by its voucher.
  const { claim, reimbursement = claim } = JSON.parse(old.names)
  // The budget gets the difference in total debits: from 50000 to 45000 cents, -5000 is passed on.
  const [was, now] = [before, draft.lines].map((own) => sum<VoucherLine>(own, ({ debit = 0 }) => debit))
  if (old.source === 'expense' && reimbursement) await correctSpent(change, reimbursement, now! - was!)

  // The editor shows no departments and memos, so each line keeps those of the old line with its subject.
  const lines = draft.lines.map((line) => {
    // Each old line is handed out once. With two lines on one subject, the first new one takes the
    // first old one's details and the second takes the next; a line left over gets none.
    const at = before.findIndex(({ code }) => code === line.code)
    const kept = at < 0 ? undefined : before.splice(at, 1)[0]
    // Typed figures win over the old ones, but an old memo wins over the one set on the draft.
    return { ...kept, ...line, ...(kept?.memo && { memo: kept.memo }) }
  })
  // The key must survive an edit: `invoiceUses` and `expenseOf` find a claim's voucher by it.
  const { source, source_key: key, names } = old
  return replaceVoucher(change, old, {
    ...draft,
    source,
    key: key ?? undefined,
    names: JSON.parse(names),
    lines,
  })
}

/** The voucher as its editor shows it. */
async function fieldsOf(reading: InCompany, old: Stored) {
  // Amounts go back to yuan because `draftOf` reads them as typed figures and converts them to
  // cents again.
  const { period, vdate, attach, summary } = old
  const items = (await linesOf(reading, old.id)).map(({ code, debit, credit }) => {
    return { code, debit: toYuan(debit), credit: toYuan(credit) }
  })
  return { period, vdate, attach, summary, items }
}

/**
 * An id that belongs to another company is refused just like one that doesn't exist.
 */
async function storedVoucher({ sql, session }: InCompany, id: number) {
  const [voucher] = await sql<Stored>`
    select id, vno, period, vdate, source, source_key, names, summary, attach from fin_vouchers
    where company = ${session.company} and id = ${id}`
  return voucher ?? refuse('凭证不存在，可能已被删除')
}
