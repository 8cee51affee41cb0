/** A contract's dates and numbers. The forms, the ledger, the hub and the workbench all reckon with these. */
import { DAY, dayText, instantOf, isDay } from '../../times'
import { kindOf } from './party-rules'
import { CONTRACT_STATES, type ContractState } from './states'

/** What these rules read of a contract. */
type Contract = Record<'party' | 'no' | 'name' | 'from' | 'to' | 'sign', string> & {
  amount: number
  st: ContractState
}

export const NODE_KINDS = { deliver: '交付', pay: '付款', accept: '验收', renew: '续签', other: '其他' }
export type NodeKind = keyof typeof NODE_KINDS

export const isSale = ({ party }: Pick<Contract, 'party'>) => kindOf(party) === 'customer'
export const kindWord = (contract: Pick<Contract, 'party'>) => (isSale(contract) ? '销售' : '供应')

/** Whole days from today to that day; NaN for a text that is no date, which is neither due soon nor expired. */
export function daysLeft(day = '', today = dayText()) {
  return Math.ceil((instantOf(day) - instantOf(today)) / DAY)
}

export const DUE_DAYS = 30
export const isDueSoon = (left: number) => left >= 0 && left <= DUE_DAYS
export const isExpired = (left: number) => left < 0

/** Gives each its days left, and sorts by them. Those without an end date come last. */
export function byDaysLeft<Dated extends { to?: string }>(all: readonly Dated[]) {
  const rank = (left: number) => (Number.isNaN(left) ? Number.MAX_SAFE_INTEGER : left)
  const today = dayText()
  // Many end on the same day, and a date takes long to read.
  const left = new Map([...new Set(all.map(({ to }) => to))].map((to) => [to, daysLeft(to, today)]))
  return all
    .map((each) => ({ ...each, left: left.get(each.to)! }))
    .sort((a, b) => rank(a.left) - rank(b.left))
}

type Dated = Pick<Contract, 'party'> & { left: number }
export const CONTRACT_FILTERS = {
  全部: () => true,
  销售合同: isSale,
  供应合同: (contract: Dated) => !isSale(contract),
  即将到期: ({ left }: Dated) => isDueSoon(left),
  已到期: ({ left }: Dated) => isExpired(left),
}
export type ContractFilter = keyof typeof CONTRACT_FILTERS

/** Finds the contracts whose number, name or party holds this text. */
export function contractsNamed(text: string) {
  const typed = text.toLowerCase()
  return ({ no, name, partyName }: { no: string; name: string; partyName: string }) =>
    (no + name + partyName).toLowerCase().includes(typed)
}

/** The contract is in force: a state that nobody has changed since doesn't outlive its last day. */
export const isRunning = ({ st, to }: Pick<Contract, 'st' | 'to'>) =>
  Boolean(CONTRACT_STATES[st].running) && !isExpired(daysLeft(to))

/** The same day a year later; 29 February becomes 1 March. */
export function yearLater(day: string) {
  const later = new Date(day)
  later.setUTCFullYear(later.getUTCFullYear() + 1)
  return later.toISOString().slice(0, 10)
}

/** What a renewal changes of a contract. */
export function renewalOf({ no, name, to }: Pick<Contract, 'no' | 'name' | 'to'>, today = dayText()) {
  const from = isDay(to) ? dayText(1, instantOf(to)) : today
  return {
    no: `${no}-R`,
    name: `${name.replace(/（续签）$/, '')}（续签）`,
    from,
    to: yearLater(from),
    sign: today,
  }
}

/** Counts on from the party's own contracts to the first number that nobody in the company has. */
export function proposedNumber(
  party: string,
  all: readonly Pick<Contract, 'party' | 'no'>[],
  today = dayText(),
) {
  const taken = new Set(all.map(({ no }) => no))
  const prefix = `${isSale({ party }) ? 'XS' : 'HT'}-${today.slice(0, 4)}-`
  for (let count = all.filter((each) => each.party === party).length + 1; ; count++) {
    const no = prefix + String(count).padStart(3, '0')
    if (!taken.has(no)) return no
  }
}

/** The first thing that is wrong with a contract's terms, as a text for the user. */
export function contractFault({ no, name, amount, from, to, sign }: Omit<Contract, 'party' | 'st'>) {
  if (!no) return '请填写合同编号'
  if (!name) return '请填写合同名称'
  if (amount <= 0) return '合同金额需大于 0'
  if (!isDay(from) || !isDay(to)) return '请填写生效与到期日期'
  if (from > to) return '到期日期不能早于生效日期'
  return !sign || isDay(sign) ? undefined : '签订日期不正确'
}
