/** What each state of a payslip means. Whoever adds one is led here by the compiler. */
export type PayslipState = '待发放' | '已发放' | '已确认'

interface Payment {
  tone: 'amber' | 'blue' | 'green'
  /** Its figures stand, it is in the books, and its employee sees it. */
  paid: boolean
  /** Its employee has confirmed it. Until then, it can be taken back. */
  confirmed: boolean
}

export const PAYSLIP_STATES: Record<PayslipState, Payment> = {
  待发放: { tone: 'amber', paid: false, confirmed: false },
  已发放: { tone: 'blue', paid: true, confirmed: false },
  已确认: { tone: 'green', paid: true, confirmed: true },
}
