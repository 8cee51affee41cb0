/** The short form for a reimbursement. It files an approval document, with an invoice or with the reason for having none. */
import { NO_INVOICE_REASONS, claimRuleText } from '../../../api/approval/claims'
import {
  type InvoiceFault,
  invoiceFault,
  invoiceVerdict,
  plainInvoiceNo,
} from '../../../api/approval/documents/invoices'
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import type { QuickClaim } from '../../../api/finance/expenses/reimbursements'
import { quickClaimFault } from '../../../api/finance/expenses/rules'
import { round, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { dayText } from '../../../api/times'
import { chainText } from '../../approval/documents/filing/flow-preview'
import { invoiceCheck } from '../../approval/documents/filing/invoice-check'
import { html, button, link, callout, note, notes, spread, toast } from '../../kit/page'
import { myConfirm } from '../../kit/dialogs'
import { toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { myName, myUser } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { isDemoCompany } from '../../shell/storage/lists'
import { amountField, choiceField, loadChoices } from './budget-lines'

/**
 * 其他 stays last, because the first reason is the one preset in the form.
 */
const REASONS = [...NO_INVOICE_REASONS, '其他']

/**
 * The choices are loaded before any form is made, and without them nothing opens. The claim, the
 * reason for no invoice and the invoice are three forms with drafts of their own, so switching
 * between the two kinds of claim keeps what was typed in each.
 */
export async function openQuickClaim(item = '', dept = '') {
  const choices = await loadChoices()
  if (!choices) return
  let noInv = false
  const entry = form({
    name: field.text('报销人姓名', { required: true, value: myName(), max: 40 }),
    dept: choiceField('报销部门', choices.depts, dept || myUser().dept),
    // Without budgets, no item is more likely than another, and each is booked to its own account.
    item: choices.budgeted.length
      ? choiceField('费用科目', choices.items, item)
      : field.select('费用科目', choices.items, { value: item || undefined }),
    amt: amountField('报销金额', '请填写报销金额'),
    date: field.date('费用发生日期', { required: true, value: dayText() }),
    reason: field.text('报销事由', {
      required: true,
      lines: 2,
      max: 1000,
      hint: '如：11-26 拜访客户高铁票及市内交通',
    }),
    attach: field.photos('附件材料', { max: 9, note: '付款截图 / 商品照片 / 其他凭证' }),
  })
  const without = form({
    reason: field.select('无票原因', REASONS, { required: true, value: REASONS[0] }),
    memo: field.text('无票情况说明', { required: true, lines: 2, max: 1000, hint: '无票情况说明' }),
  })
  // Passed as a function, so the invoice check compares with the amount typed at that moment and
  // not with the one at opening. An empty amount counts as 0.
  const invoice = invoiceBlock(() => entry.draft.amt ?? 0)

  // Just one kind of backing goes into the claim, chosen by `noInv`, so text left in the other
  // form is not sent. The cast is needed because `verified()` may still be undefined.
  function fileClaim({ item = '', ...values }: typeof entry.draft) {
    const { reason = '', memo } = without.draft
    const backing = noInv ? { noInvoice: { reason, memo } } : { invoice: invoice.verified() }
    const claim = { ...values, item, ...backing } as QuickClaim
    // The claim's own faults are told first. Only then, and only for a claim with an invoice, does
    // `lack` ask for the photo and the finished check. Nothing is posted while either finds
    // something.
    const fault = quickClaimFault(claim) ?? (noInv ? undefined : invoice.lack())
    if (fault) return toast(fault, false)
    return saved(apiPost('/expense/reimburse', claim), { next: (doc) => (tellFiled(doc), redraw()) })
  }

  // Built as a function because the link in it flips `noInv`, and the next drawing must show the
  // other block.
  const laidOut = () => [
    note(`科目：${item || '未指定'}${dept && ` · ${dept}`}`),
    entry.fields('name', 'dept', 'item', 'amt', 'date', 'reason'),
    spread(
      html`<b>发票</b>`,
      link(noInv ? '← 有票报销' : '无票报销', () => (noInv = !noInv)),
    ),
    noInv ? [callout('无票报销需总经理特批，请说明原因', 'amber'), without.fields()] : invoice.view(),
    entry.fields('attach'),
    notes('建议上传付款截图、购买商品照片，便于财务核对', '最多 9 张，不影响提交'),
  ]
  const box = entry.sheet('费用报销单', '提交报销单', fileClaim, {
    id: 'quickReimb',
    laidOut,
    beside: button('取消', () => box.close()),
  })
}

/** The invoice's fields and their check. `claimed` answers the amount of the claim. */
function invoiceBlock(claimed: () => number) {
  // The check asks `typed` for the invoice, `faultOf` for what is wrong with it and `passes` for
  // the text of success. The number goes through `plainInvoiceNo` on the way, and an empty amount
  // becomes 0.
  const check = invoiceCheck<NonNullable<QuickClaim['invoice']>>({
    typed(): NonNullable<QuickClaim['invoice']> {
      const { no, amt = 0, imgs } = entry.draft
      return { no: plainInvoiceNo(no), amt, imgs }
    },
    faultOf,
    // An invoice below the claim adds a warning and does not fail the check: a claim of 500 on an
    // invoice of 480 passes with the amber line.
    passes: ({ no, amt }) => [
      `发票号码 ${no}\n金额 ${yuan(amt)}\n已核对号码格式与是否重复使用，未连接税务查验平台`,
      exceeds(claimed(), amt) && toned(`\n⚠ 发票金额低于报销金额 ${yuan(claimed())}`, 'amber'),
    ],
    read(no): string {
      const amt = claimed() || round(100 + Math.random() * 900)
      entry.set({ no, amt })
      return `✓ 已识别发票\n号码 ${no}\n金额 ${yuan(amt)} ｜ 日期 ${dayText()}`
    },
  })
  // The callbacks above read `entry`, so none of them may run before this line. Each change of the
  // form hands its photos to the check.
  const entry = form(
    {
      no: field.text('发票号码', { hint: isDemoCompany() ? '上传后自动识别' : '8 位或 20 位数字', max: 40 }),
      amt: field.amount('发票金额', { hint: '0' }),
      imgs: field.photos('发票照片', { max: 5, camera: true }),
    },
    ({ imgs }): void => check.followPhotos(imgs),
  )

  // The caller gets functions and not values, as the passed invoice and the photos change while
  // the sheet is open. `lack` names the missing photo before the missing check, since the check
  // cannot pass without one.
  return {
    view: () => [entry.fields(), check.view(), button('🔍 发票验真', check.run)],
    verified: () => check.passed,
    lack: () =>
      !entry.draft.imgs.length
        ? '请上传发票照片，或选择无票报销'
        : check.passed
          ? undefined
          : '请先完成发票验真',
  }
}

/**
 * The order decides which fault is told: the photo, then the number and amount, then earlier use.
 * The form has no invoice date, so today's stands in for it. Only null means unused; an empty
 * string would count as used.
 */
function faultOf(
  { no, amt, imgs }: NonNullable<QuickClaim['invoice']>,
  used: string | null,
): InvoiceFault | undefined {
  if (!imgs.length) return { title: '发票照片未上传', detail: '请先上传发票照片。' }
  const fault = invoiceFault({ no, amt, date: dayText() })
  if (fault) return fault.rule === 'number' ? { ...fault, detail: '应为 8 位或 20 位数字。' } : fault
  return used === null ? undefined : { title: '发票已被使用', detail: '该发票号已登记过，不能重复报销。' }
}

/**
 * The summary is read from the filed document and not from the form, so it shows what was stored.
 * Its values are keyed by the Chinese field labels, and the amount is turned back into a number
 * for `yuan` and the rule text.
 */
function tellFiled(doc: ApprovalDocument) {
  const { no, vals, attach, invoice, noInv } = doc
  const amt = Number(vals['报销金额'])
  const lines = [
    `单号：${no}`,
    `报销人：${vals['报销人']}（${vals['报销部门']!}）`,
    `科目：${vals['费用科目'] || '未指定'}`,
    `金额：${yuan(amt)}`,
    `费用发生日期：${vals['费用发生日期']}`,
    `附件：${attach.length} 张`,
    invoice
      ? `发票 ${invoice.no} ${isDemoCompany() ? '已验真' : invoiceVerdict(false)}`
      : toned('无票报销 · 需总经理特批', 'amber'),
    '',
    `审批链：${chainText(doc)}`,
    `适用规则：${claimRuleText(amt, noInv)}`,
    ...(noInv ? ['⚠ 无票报销：总经理节点为特批，未通过不予打款'] : []),
  ]
  // The break goes in front of each line but the first, so the text neither starts nor ends with
  // an empty one.
  myConfirm(
    '报销单已提交',
    lines.map((line, at) => [at ? '\n' : '', line]),
  )
}
