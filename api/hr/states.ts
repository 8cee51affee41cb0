/** What each state of a payslip and of a field punch means. Whoever adds one is led here by the compiler. */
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

export type FieldPunchState = '待确认' | '已通过' | '已驳回'
export const FIELD_PUNCH_STATES: Record<
  FieldPunchState,
  { tone: 'amber' | 'green' | 'red'; waiting?: true; passed?: true }
> = {
  待确认: { tone: 'amber', waiting: true },
  已通过: { tone: 'green', passed: true },
  已驳回: { tone: 'red' },
}
