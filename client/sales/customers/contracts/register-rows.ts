/** The small register of contracts that stays on this device. It shares nothing with the archive's contracts. */
import { DEMO_CUSTOMERS, DEMO_SUPPLIERS } from '../../../../api/demo'
import { DAY, dayText } from '../../../../api/times'
import { keep } from '../../../shell/storage/lists'

export const REGISTER_TYPES = ['印刷订单', '采购合同', '服务合同', '租赁合同'] as const

type RegisterState = '执行中' | '已到期' | '已完成'
interface Meaning {
  tone: 'blue' | 'green' | 'red'
  running?: true
  expired?: true
  /** The button that moves the contract on, and where to. */
  next: [label: string, st: RegisterState]
}
export const REGISTER_STATES: Record<RegisterState, Meaning> = {
  执行中: { tone: 'blue', running: true, next: ['✔ 完成', '已完成'] },
  已到期: { tone: 'red', expired: true, next: ['▶ 开启', '执行中'] },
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

/** Days until the month and day in the text, in this year; 99 for a text without them. */
export function daysLeft(text: string, now = new Date()) {
  const [, month, day] = /\b(\d\d)-(\d\d)/.exec(text) ?? []
  if (!month) return 99
  return Math.round(
    (new Date(now.getFullYear(), Number(month) - 1, Number(day)).getTime() - now.getTime()) / DAY,
  )
}

/**
 * The contract is being carried out, and hasn't ended. A date without a year counts from the year in the contract's
 * code; a last day before the day of signing lies in the next one.
 */
export function isCarriedOut({ st, code, sign, due }: Registered, today = dayText()) {
  const [, typedYear, end = ''] = /\b(?:(\d{4})-)?(\d\d-\d\d)\b/.exec(due) ?? []
  const signed = Number(/\d{4}/.exec(code)?.[0])
  const year = typedYear ?? (end < sign.slice(-5) ? signed + 1 : signed)
  return Boolean(REGISTER_STATES[st].running) && (!end || `${year}-${end}` >= today)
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
      sign: dayText(signed).slice(5),
      due: dayText(ends).slice(5),
      st,
      note,
    }
  })
}
