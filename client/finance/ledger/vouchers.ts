/** A period's vouchers, and the editor of one. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { DataOf } from '../../../api/contract'
import type { ProposedVoucher } from '../../../api/finance/ledger/health'
import type { Voucher } from '../../../api/finance/ledger/vouchers'
import { VOUCHER_SOURCES } from '../../../api/finance/ledger/sources'
import { type SubjectCode, SUBJECTS } from '../../../api/finance/ledger/subjects'
import { round, sum } from '../../../api/money'
import { closingDay } from '../../../api/times'
import { html, adding, button, card, empty, facts, toast } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { amountText } from './book-period'

/**
 * A line as it is being typed, when the subject and either amount may still be missing.
 */
type Line = { code?: SubjectCode; debit?: number; credit?: number }

const SUBJECT_CHOICES = [...SUBJECTS.values()].map(({ code, name }) => [code, `${code} ${name}`] as const)

/**
 * The bookkeeping right opens both ways into the editor. Without it there is no button for a new
 * voucher, and the rows get no handler to open them.
 */
export function voucherList(list: Voucher[], period: string) {
  const edit = (voucher?: Voucher) => editVoucher(voucher, period)
  return [
    card(
      `共 ${list.length} 张凭证`,
      !list.length &&
        empty('本期还没有凭证', html`<p>员工报销、领料、采购、销售等单据提交后会自动生成凭证</p>`),
    ),
    may(BOOKKEEPING) && adding('+ 新建凭证', () => edit()),
    list.length > 0 &&
      rows(list, (voucher) => voucherRow(voucher, may(BOOKKEEPING) ? () => edit(voucher) : undefined)),
  ]
}

function voucherRow(
  { vno, source, vdate, summary, items, debit, credit, balanced }: Voucher,
  open?: () => unknown,
) {
  // An amount of 0 still yields an empty span, so each line keeps its three parts and the other
  // side doesn't move into the wrong place.
  const side = (amount: number) => html`<span>${amount ? amountText(amount) : ''}</span>`
  const lines = items.map(
    (line) =>
      html`<span class="voucher-line">
        <span>${line.subject_code} ${line.subject_name}</span>${side(line.debit)}${side(line.credit)}
      </span>`,
  )
  const verdict = balanced ? tinted('✔ 平衡', 'green') : tinted('✖ 不平', 'red')
  return row({
    key: vno,
    title: vno,
    mark: [tag(VOUCHER_SOURCES[source].name, 'blue'), tag(vdate)],
    text: [summary || '—', ...lines, html`借 ${amountText(debit)} / 贷 ${amountText(credit)} ${verdict}`],
    open,
  })
}

/** A new voucher that only has to be looked at and saved. */
export const proposeVoucher = (proposed: ProposedVoucher) =>
  editVoucher(undefined, proposed.vdate.slice(0, 7), proposed)

/**
 * Serves three cases: a stored voucher, a proposal and a blank one. Only `voucher` decides between
 * changing and creating, so a proposal fills the fields but is saved as a new voucher.
 */
function editVoucher(voucher: Voucher | undefined, period: string, proposed?: ProposedVoucher) {
  // A blank voucher starts with two of these, since double entry needs at least a debit and a
  // credit line.
  const blank = { code: undefined, debit: undefined, credit: undefined }
  // Stored items call their subject `subject_code` while the form needs `code`; the items of a
  // proposal already have it.
  const given = voucher?.items.map((line) => ({ ...line, code: line.subject_code })) ?? proposed?.items
  // Turns 0 into undefined, so the side of a line that isn't used opens as an empty field and not
  // as a zero.
  const lines = given?.map(({ code, debit, credit }) => ({
    code,
    debit: debit || undefined,
    credit: credit || undefined,
  }))
  // The closing day of the period applies when neither a voucher nor a proposal brings a date.
  const { vdate = closingDay(period), summary } = voucher ?? proposed ?? {}
  const editor = form({
    vdate: field.date('凭证日期', { value: vdate, required: true }),
    attach: field.number('附件张数', { value: voucher?.attach ?? 0, min: 0, whole: true, hint: '附件张数' }),
    summary: field.text('摘要', { value: summary, max: 200, hint: '摘要（如：支付 12 月房租）' }),
    lines: field.rows(
      '分录',
      {
        code: field.select('科目', SUBJECT_CHOICES, { none: '选科目' }),
        debit: field.number('借方', { hint: '借' }),
        credit: field.number('贷方', { hint: '贷' }),
      },
      { value: lines ?? [blank, blank], add: '+ 加一行' },
    ),
  })

  // A negative amount counts as one; 0 and an empty field don't.
  const hasAmount = ({ debit, credit }: Line) => debit || credit
  // Brings the draft into the shape of the request. Lines without an amount are left out, even if
  // a subject was chosen, and the empty side of the others becomes 0. It serves both new vouchers
  // and changes.
  const fields = ({ vdate, attach = 0, summary, lines }: typeof editor.draft) => {
    const items = lines
      .filter(hasAmount)
      .map(({ code = '', debit = 0, credit = 0 }) => ({ code, debit, credit }))
    return { vdate, attach, summary, items }
  }

  function save({ vdate, lines: typed }: typeof editor.draft) {
    // Searches the lines as typed, before the empty ones are dropped, so the number matches the
    // row on screen. If row 2 is empty and row 3 lacks its subject, the index is 2 and the message
    // names row 3.
    const unnamed = typed.findIndex((line) => hasAmount(line) && !line.code)
    if (unnamed >= 0) return toast(`第 ${unnamed + 1} 行有金额，请选科目`, false)
    if (!typed.some(hasAmount)) return toast('请至少填一行分录', false)
    // A change sends the id and what editor.edit makes of `fields`; a new voucher sends its period
    // and the whole content.
    const body = voucher ? { id: voucher.id, ...editor.edit(fields) } : { period, ...fields(editor.draft) }
    const request = apiPost('/fin/voucher', body)
    // Names the month if the date lies outside the period that was open: with 2024-05 open, a
    // voucher dated 2024-06-03 adds 记入 2024-06. Each bill in `lost` follows on a line of its own.
    const done = ({ vno, lost }: DataOf<'POST /fin/voucher'>) =>
      [
        `已保存 ${vno}${vdate && !vdate.startsWith(period) ? `，记入 ${vdate.slice(0, 7)}` : ''}`,
        ...lost.map((bill) => `核销应收 ${bill}`),
      ].join('\n')
    return saved(request, { done })
  }

  async function remove({ id }: Voucher) {
    if (await ask('确定删除该凭证？删除后报表会重算。'))
      await saved(apiPost('/fin/voucher/del', { id }), { done: '已删除' })
  }

  editor.sheet(voucher ? `修改凭证 ${voucher.vno}` : '新建凭证', '保存凭证', save, {
    id: 'finVoucher',
    // Gets the draft and not the saved lines, so the totals reflect what is being typed.
    live: (draft) => voucherSum(draft.lines),
    beside: voucher && button('删除该凭证', () => remove(voucher), 'danger'),
  })
}

/**
 * Rounds each amount before adding. The difference is debit less credit, so 100 against 120 reads
 * 不平 -20.00. Two totals of 0 are equal but show a red dash, because nothing has been entered yet.
 */
function voucherSum(lines: Line[]) {
  const debit = sum(lines, (line) => round(line.debit ?? 0))
  const credit = sum(lines, (line) => round(line.credit ?? 0))
  const verdict =
    debit !== credit
      ? tinted(`不平 ${(debit - credit).toFixed(2)}`, 'red')
      : debit
        ? tinted('平衡', 'green')
        : tinted('—', 'red')
  return facts(['借方合计', debit.toFixed(2)], ['贷方合计', credit.toFixed(2)], ['借贷', verdict])
}
