/** The month that the payroll screens are about, and what they share. */
import { type Figures, money, payTotals } from '../../../api/hr/pay-rules'
import { PAYSLIP_STATES, type PayslipState } from '../../../api/hr/states'
import { thisMonth, monthText } from '../../../api/times'
import { chips } from '../../kit/choices'
import { tag, toned } from '../../kit/records'
import { html, facts, type View } from '../../kit/page'
import { myRecord } from '../../org/people/myself'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { onReload } from '../../shell/storage/lists'
import { myScope } from '../employees-in-sight'

let chosen = ''
onReload(() => (chosen = ''))

export const payrollMonth = () => chosen || thisMonth()
export const chooseMonth = (month: string) => (chosen = month)

export const loadSheet = () => apiGet(`/hr/pay/sheet?month=${payrollMonth()}`)

/** As the back end reckons it: who keeps all records sees everybody's pay, and a head that of the department. */
export const seesPay = () => myScope().all || (may('hr.view') && myRecord().isHead === true)

export const monthChips = (months: string[], month: string, choose: (month: string) => unknown) =>
  chips(
    months.map((each) => [each, monthText(each)] as const),
    month,
    choose,
  )

export const payStateTag = (st: PayslipState) => tag(st, PAYSLIP_STATES[st].tone)
export const minus = (amount: number): View =>
  amount > 0 ? html`<span class="bad">-${money(amount)}</span>` : money(Math.abs(amount))

export function totals(slips: readonly Figures[], netLabel: string) {
  const { gross, cut, net } = payTotals(slips)
  return facts(['应发合计', money(gross)], ['扣缴合计', minus(cut)], [netLabel, toned(money(net), 'blue')])
}
