/** The small register of contracts that stays on this device. It shares nothing with the archive's contracts. */
import { DEMO_CUSTOMERS, DEMO_SUPPLIERS } from '../../../../api/demo'
import { daysLeft, isExpired, yearLater } from '../../../../api/sales/customers/contract-rules'
import { dayText, shortDay, wholeDate } from '../../../../api/times'
import { keep } from '../../../shell/storage/lists'

export const REGISTER_TYPES = ['印刷订单', '采购合同', '服务合同', '租赁合同'] as const

type RegisterState = '执行中' | '已到期' | '已完成'
interface Meaning {
  tone: 'blue' | 'green' | 'gray'
  running?: true
  expired?: true
  /** The button that moves the contract on, and where to. */
  next: [label: string, st: RegisterState]
}
export const REGISTER_STATES: Record<RegisterState, Meaning> = {
  执行中: { tone: 'blue', running: true, next: ['✔ 完成', '已完成'] },
  已到期: { tone: 'gray', expired: true, next: ['▶ 开启', '执行中'] },
  已完成: { tone: 'green', next: ['↺ 重开', '执行中'] },
}

export interface Registered {
  no: number
  code: string
  cus: string
  name: string
  amt: number
  type: string
  /** Both as they were typed, usually MM-DD. */
  sign: string
  due: string
  st: RegisterState
  note: string
}

/** Newest first. */
export const CONTRACTS = keep<Registered>('ly_ctr_v1', { key: 'no', demo: demoContracts })

/** A day in what somebody typed. */
const DAY_TEXT = /\b(?:\d{4}-)?\d\d-\d\d\b/

/**
 * The days of signing and of the end, whole; empty for words. Of days that were typed without a year, the signing is
 * the one nearest to the contract's entry, which its code tells, and the end is the next one after it.
 */
export function daysOf({ code, sign, due }: Registered) {
  // The demonstration's codes have only the year, so its middle stands for the entry.
  const [, year, month = '07', day = '02'] = /(\d{4})(\d\d)?(\d\d)?/.exec(code) ?? []
  const entered = `${year}-${month}-${day}`
  const [typedSign = '', typedEnd = ''] = [sign, due].map((text) => DAY_TEXT.exec(text)?.[0])
  const signed = wholeDate(typedSign, entered)
  const end = wholeDate(typedEnd, signed || entered)
  return { signed, end: end < signed && end !== typedEnd ? yearLater(end) : end }
}

/** As it was typed; a day that lies in another year has its year. */
export const shownDay = (typed: string, day: string) => typed.replace(DAY_TEXT, shortDay(day))

/** NaN for a contract without an end. */
export const daysToEnd = (contract: Registered, today = dayText()) => daysLeft(daysOf(contract).end, today)

/** The contract is being carried out, and hasn't ended. */
export const isCarriedOut = (contract: Registered) =>
  Boolean(REGISTER_STATES[contract.st].running) && !isExpired(daysToEnd(contract))

/** The contract is over, also where nobody has said so in its state. */
export const hasEnded = (contract: Registered) => {
  const { running, expired } = REGISTER_STATES[contract.st]
  return Boolean(expired || (running && isExpired(daysToEnd(contract))))
}

function demoContracts(): Registered[] {
  const all = [
    [DEMO_CUSTOMERS[0], '春联印刷合同', 120_000, '印刷订单', -30, 4, '执行中', ''],
    [DEMO_SUPPLIERS[1], '特种纸采购合同', 86_000, '采购合同', -45, 2, '执行中', ''],
    [DEMO_CUSTOMERS[4], '宣传品设计服务合同', 28_000, '服务合同', -120, -15, '已到期', '等对方确认是否续签'],
    [DEMO_CUSTOMERS[1], '台历印刷合同', 54_000, '印刷订单', -150, -60, '已完成', ''],
  ] as const
  return all.map(([cus, name, amt, type, signed, ends, st, note], at) => {
    const code = `HT-${dayText(signed).slice(0, 4)}-${String(12 - at).padStart(3, '0')}`
    return {
      no: 4 - at,
      code,
      cus,
      name,
      amt,
      type,
      sign: dayText(signed),
      due: dayText(ends),
      st,
      note,
    }
  })
}
