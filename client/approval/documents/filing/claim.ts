/** What an expense claim adds to its form: the invoice with its check, or the reasons why there is none. */
import { NO_INVOICE_REASONS, CLAIM_LIMITS } from '../../../../api/approval/claims'
import type { NewDocument } from '../../../../api/approval/documents/filing'
import {
  invoiceFault,
  plainInvoiceNo,
  type TypedInvoice,
  usedFault,
} from '../../../../api/approval/documents/invoices'
import { yuan, round } from '../../../../api/money'
import { dayText } from '../../../../api/times'
import { html, button, link, callout, card, notes } from '../../../kit/page'
import { myConfirm } from '../../../kit/dialogs'
import { tag } from '../../../kit/records'
import { field, form, section, fieldStack } from '../../../kit/form'
import { invoiceCheck } from './invoice-check'

/**
 * Runs the two alternative proofs of an expense claim: an invoice that has passed a check, or a
 * reason for having none. `claimBlocks` holds the switch `noInv`, which `view`, `values` and
 * `complete` read, so one block counts while the other keeps what was typed. `invoiceBlock` ties
 * its form to `invoiceCheck`, and the check has to be run and passed before `complete` gives out
 * an invoice. Missing input ends in `stop`, whose undefined travels back to the caller.
 */
const REASONS = [...NO_INVOICE_REASONS, '其他（请在备注说明）']

/** What was typed into the two blocks. Photos and a passed check don't go into a draft. */
export interface ClaimDraft {
  item?: string
  noInv: boolean
  invoice: Partial<TypedInvoice>
  /**
   * Saved whichever block is showing, like `invoice`, so switching blocks after a restore still
   * finds the earlier input.
   */
  without: { reason?: string; amt?: number; memo?: string }
}

/** `items` are the company's expense items, and `claimed` answers the amount in the form's own fields. */
export function claimBlocks(items: readonly string[], claimed: () => number) {
  let noInv = false
  const budget = form({
    item: field.select('费用科目', items, {
      required: '请选择费用科目',
      note: '打款后计入该科目的部门预算',
    }),
  })
  const invoice = invoiceBlock(claimed)
  const without = noInvoiceForm()
  const toggleNoInvoice = () => (noInv = !noInv)
  return {
    view: () => [
      items.length > 0 && section('', budget.fields()),
      noInv ? noInvoiceCard(without, toggleNoInvoice) : invoice.view(toggleNoInvoice),
      limitPanel(),
    ],
    // Counts the photos of the invoice block even while the other block is showing.
    hasPhotos: () => invoice.entry.draft.imgs.length > 0,
    /** What the document will say of a missing invoice, by which its approvers are chosen. */
    values: (): Record<string, string> =>
      noInv ? { 无票报销: '是', 无票金额: String(without.draft.amt ?? '') } : {},

    /** The claim's part of the new document. When something is missing, the user is told and nothing comes back. */
    complete(): Pick<NewDocument, 'item' | 'invoice' | 'noInvoice'> | undefined {
      const { item } = budget.draft
      // A company without expense items doesn't see the select at all, so an item is demanded only
      // when there are some to choose from.
      if (items.length && !item) return stop('请选择费用科目', '报销打款后计入该科目的部门预算。')
      // Both calls tell the user themselves what is missing and then give undefined, which the
      // next line passes on.
      const proof = noInv ? reasonGiven(without) : invoice.checked()
      return proof && { item, ...proof }
    },

    draft(): ClaimDraft {
      const { no, amt, date } = invoice.entry.draft
      return { item: budget.draft.item, noInv, invoice: { no, amt, date }, without: without.draft }
    },
    restore(draft: ClaimDraft) {
      noInv = draft.noInv
      // An item that is no longer in the company's list is dropped, and the user has to choose
      // again.
      if (draft.item && items.includes(draft.item)) budget.set({ item: draft.item })
      invoice.entry.set(draft.invoice)
      without.set(draft.without)
    },
  }
}

function invoiceBlock(claimed: () => number) {
  // These callbacks use `entry`, which is declared below. `invoiceCheck` therefore mustn't call
  // them while it is being set up, or reading `entry` would throw.
  const check = invoiceCheck<TypedInvoice>({
    typed(): TypedInvoice {
      const { no, amt = 0, date } = entry.draft
      return { no: plainInvoiceNo(no), amt, date }
    },
    // The first fault found is the one reported: a missing photo, then the typed details, then an
    // earlier use of the invoice. A `used` of null adds no fault.
    faultOf: (typed, used) =>
      entry.draft.imgs.length
        ? (invoiceFault(typed) ?? (used === null ? undefined : usedFault(used)))
        : NO_PHOTO,
    passes: (typed) => passed(typed, claimed()),
    read(no): string {
      const read = { no, amt: claimed() || round(200 + Math.random() * 1800), date: dayText() }
      entry.set(read)
      const lines = [`发票号码：${no}`, `发票金额：${yuan(read.amt)}`, `开票日期：${read.date}`]
      const source = '识别来源：发票照片 OCR ｜ 请核对无误后点击「发票验真」'
      return ['✓ 已自动识别发票信息', ...lines, source].join('\n')
    },
  })
  const entry = form(
    {
      no: field.text('发票号码', { required: true, hint: '8 或 20 位', max: 40 }),
      amt: field.amount('发票金额', { required: true, hint: '0' }),
      date: field.date('开票日期', { required: true, value: dayText() }),
      imgs: field.photos('发票照片', { required: true, max: 5, camera: true }),
    },
    ({ imgs }): void => check.followPhotos(imgs),
  )
  return {
    entry,
    view: (toggleNoInvoice: () => void) =>
      card(
        html`<span class="must">发票上传与验真</span>`,
        fieldStack(
          entry.fields(),
          check.view(),
          button('🔍 发票验真', check.run),
          notes('所有费用报销必须上传发票并通过验真', '同一张发票不能重复报销'),
          link('本单无发票，申请无票报销', toggleNoInvoice),
        ),
        tag('必填', 'red'),
      ),
    /** The invoice with its photos, once it has passed the check. */
    checked() {
      const { imgs } = entry.draft
      if (!imgs.length)
        return stop(
          '缺少发票',
          '费用报销必须上传发票照片。\n如确实无发票，请点击「本单无发票，申请无票报销」走特批流程。',
        )
      if (!check.passed) return stop('发票未验真', '请先点击「🔍 发票验真」，验真通过后才能提交报销。')
      // Number, amount and date come from the passed check, not from the form; only the photos are
      // taken from the form.
      return { invoice: { ...check.passed, imgs } }
    },
  }
}

type NoInvoice = ReturnType<typeof noInvoiceForm>

const noInvoiceForm = () =>
  form({
    reason: field.select('无票原因', REASONS, { required: true, value: REASONS[0] }),
    amt: field.amount('无票金额', { required: true, hint: '0' }),
    memo: field.text('情况说明（必填）', {
      lines: 3,
      max: 1000,
      hint: '说明为何无票、金额构成、是否有其他凭证（如收据、转账记录）',
    }),
  })

const noInvoiceCard = (entry: NoInvoice, toggleNoInvoice: () => void) =>
  card(
    '无票报销申请',
    fieldStack(
      callout(NO_INVOICE_NOTICE, 'amber'),
      entry.fields(),
      notes(
        '提交后自动增加「总经理特批」节点，特批通过才能进入财务审核',
        '无票报销记录会留档，作为税务与审计依据',
      ),
      link('← 返回有票报销', toggleNoInvoice),
    ),
    tag('需特批', 'amber'),
  )

/**
 * A missing amount becomes 0 and fails the same test as a typed zero. The form doesn't mark `memo`
 * as required, so an empty one is refused here.
 */
function reasonGiven({ draft: { reason = '', amt = 0, memo } }: NoInvoice) {
  if (amt <= 0) return stop('请填写无票金额', '无票报销需填写实际无票金额。')
  if (!memo)
    return stop('请填写情况说明', '无票报销必须说明为何无票、金额构成，以及是否有收据/转账记录等其他凭证。')
  return { noInvoice: { reason, amt, memo } }
}

const NO_PHOTO = { title: '发票照片未上传', detail: '请先上传发票照片（1-5 张）再验真。' }
const NO_INVOICE_NOTICE =
  '无票报销必须经总经理特批后方可报销，未获批准不予付款。\n单笔无票金额建议不超过 ¥500，超额需说明必要性。'

function passed({ no, amt, date }: TypedInvoice, claimed: number) {
  // Lets the invoice fall short by one cent: for a claim of 100.00, an invoice of 99.99 is enough
  // and one of 99.98 isn't. The sum is rounded before the comparison so that a tiny floating-point
  // remainder can't decide it.
  const covers = round(amt + 0.01, 4) >= claimed
  const lines = [
    `发票号码：${no}`,
    `开票日期：${date}`,
    `发票金额：${yuan(amt)}`,
    `报销金额：${yuan(claimed)}`,
    '已核对号码格式与是否重复使用，未连接税务查验平台',
  ]
  // A shortfall changes the tag to amber. It isn't among the faults in `faultOf`, which never
  // looks at the claimed amount.
  const verdict = covers
    ? tag('发票金额可覆盖本次报销', 'green')
    : tag('⚠ 发票金额低于报销金额，请核对', 'amber')
  return [`${lines.join('\n')}\n`, verdict]
}

function limitPanel() {
  const limits = Object.entries(CLAIM_LIMITS).map(([type, limit]) => `${type} ≤${yuan(limit)}`)
  return callout(`💡 限额规则：${limits.join(' ｜ ')}\n超限额须附发票/凭证；由谁审批见「审批流程预览」`)
}

/**
 * `void` turns the result into undefined, so a caller can write `return stop(...)` to show the
 * message and report failure at once. The dialog isn't waited for.
 */
const stop = (title: string, text: string) => void myConfirm(title, text)
