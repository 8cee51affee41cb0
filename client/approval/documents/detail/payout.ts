/** The payout dialog: how much was paid, when and how, with screenshots as the proof. */
import { yuan } from '../../../../api/money'
import { amountToPay, unpaidRest } from '../../../../api/approval/claims'
import type { Payout } from '../../../../api/approval/documents/payouts'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { button, notes, note } from '../../../kit/page'
import { ymd } from '../../../kit/dates'
import { ask, sheet } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { apiPost } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { me } from './document'
import { isClaimDocument } from '../../../../api/approval/templates'

/** After a refusal the dialog stays open, with what was entered, unless `pay` closes it. */
export function askPayProof(
  { no, by, vals, payProof }: ApprovalDocument,
  pay: (proof: Payout, close: () => void) => unknown,
  rest?: number,
) {
  const due = rest ?? amountToPay(vals)
  /** In the order in which they are checked. */
  const proof = form({
    imgs: field.photos('打款凭证截图', { required: '请上传打款凭证截图', max: 3, camera: true }),
    amt: field.amount('实付金额', {
      value: rest ?? payProof?.amt ?? due,
      required: '请填写实付金额',
      check: (amt) => amt <= 0 && '请填写实付金额',
    }),
    date: field.date('打款日期', { value: ymd(), required: '请选择打款日期' }),
    way: field.select('付款方式', ['银行转账', '网银支付', '现金', '微信/支付宝'], {
      value: '银行转账',
      required: true,
    }),
    serial: field.text('付款流水号（可选）', { hint: '如：2026 1127 0012 3456', max: 100 }),
  })
  sheet(
    '财务打款',
    ({ close }) => [
      note(`${no} · ${by} ｜ 应打款 ${yuan(due)}`),
      proof.view(
        '确认打款',
        async (values) => {
          const { amt } = values
          const question = `实付金额 ${yuan(amt)} ${amt > due ? '高于' : '低于'}应打款 ${yuan(due)}，确认按此金额打款？`
          if (!due || amt === due || (await ask(question))) await pay(values, close)
        },
        {
          laidOut: () => [
            proof.fields('amt', 'date', 'way', 'serial', 'imgs'),
            notes('打款凭证为付款依据，必传（1-3 张）', '确认后单据标记为已打款'),
          ],
          beside: button('取消', close),
        },
      ),
    ],
    { id: 'payProof' },
  )
}

/** For whoever has paid too little. */
export function restButton(doc: ApprovalDocument, next: (doc: ApprovalDocument) => void) {
  const unpaid = unpaidRest(doc, me())
  if (!unpaid) return false
  const { no, payProof } = doc
  const pay = (proof: Payout) =>
    saved(apiPost('/approval/pay-rest', { no, proof, seen: { amt: payProof!.amt } }), {
      done: `已补付 ${yuan(proof.amt)}`,
      next,
    })
  return button(`补付余款 ${yuan(unpaid)}`, () => askPayProof(doc, pay, unpaid), 'main')
}

/** What is left to do for the books once the document's money is paid. */
export function bookingOf(doc: Pick<ApprovalDocument, 'template' | 'type' | 'source'>) {
  if (isClaimDocument(doc)) return ''
  return doc.source === 'salary'
    ? '；请到「工资发放」点「一键发放」，工资届时自动记账'
    : '；这类单据不自动记账，请财务新建会计凭证'
}
