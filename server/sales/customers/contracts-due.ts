/** What contracts ask for on a day: to be renewed before they end, and their steps on the agreed date. */
import { CONTRACT_STATES, NODE_STATES } from '../../../api/sales/customers/states'
import { ASSIGNING, SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { DUE_DAYS, kindWord } from '../../../api/sales/customers/contract-rules'
import type { Contract } from '../../../api/sales/customers/contracts'
import { partyName } from '../../../api/sales/customers/party-rules'
import { dayText } from '../../../api/times'
import type { TodoItems } from '../../../api/workbench/todos'
import type { Reminder } from '../../../api/workbench/workbench'
import type { InCompany } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { turnsOf } from '../../org/people'
import { listOf } from './parties'
import { CONTRACTS, NODES } from './records'

/** The one that ends first comes first. */
async function endingSince(reading: InCompany, first: string) {
  // Both ends belong to the range: a contract that ends on `first` or exactly DUE_DAYS from today
  // is included. The dates are compared as text.
  const last = dayText(DUE_DAYS)
  return (await CONTRACTS.all(reading))
    .filter(({ to }) => to >= first && to <= last)
    .sort((a, b) => a.to.localeCompare(b.to))
}

/** Counts as the ledger's "30 天内到期" does: by the dates alone. */
export const contractsEndingSoon = reckonedFrom(['contracts'], (reading) => endingSince(reading, dayText()))

/**
 * Leaves out contracts whose state is no longer a running one, such as those already renewed,
 * which the dates alone would keep.
 */
const toRenew = (contracts: Contract[]) => contracts.filter(({ st }) => CONTRACT_STATES[st].running)

/**
 * Gathers everything that is due, for everybody, with `who` has to act; picking the caller's share
 * comes later. Both party lists are named because `listOf` may read from either.
 */
const due = reckonedFrom(['contracts', 'contractNodes', 'customers', 'suppliers'], async (reading) => {
  async function about(
    { party: id, no, name }: Contract,
    who: number,
    more: { due: string; step?: string; node?: number },
  ) {
    // If the party is gone, the item stays, with an empty name and 0 as the person.
    const party = await listOf(id).get(reading, id)
    const item: TodoItems['contract'] = {
      party: id,
      no,
      name,
      partyName: party ? partyName(party) : '',
      ...more,
    }
    // Whoever keeps the customer renews its contracts.
    return { who: who || (party?.ownerId ?? 0), item }
  }
  const all = []
  // Many end with the year, while everybody is on holiday: they still wait for a month.
  for (const contract of toRenew(await endingSince(reading, dayText(-DUE_DAYS))))
    all.push(await about(contract, 0, { due: contract.to }))
  // A step without an owner of its own gets 0, which makes `about` fall back to the party's owner.
  for (const { id: node, contract: id, name: step, dueDate, ownerId = 0, status } of await NODES.all(
    reading,
  )) {
    // A step counts from its day on and until it is done, however late. The contract is looked up
    // only for such steps, and a step whose contract isn't found is skipped.
    const contract = !NODE_STATES[status].done && dueDate <= dayText() && (await CONTRACTS.get(reading, id))
    if (contract) all.push(await about(contract, ownerId, { due: dueDate, step, node }))
  }
  // Sorted once more, because endings and steps were collected one after the other.
  return all.sort((a, b) => a.item.due.localeCompare(b.item.due))
})

export const waitingContracts: Waiting<'contract'> = {
  type: 'contract',
  icon: '📑',
  name: '合同事项',
  title: '合同快到期或刚到期，或到了约定的履约日期',
  sub: '有合同等你续签或履约',
  right: 'member',
  async find(reading, most) {
    // Narrowed to the caller's turns before cutting to `most`, so others' items don't use up the
    // places.
    const own = await turnsOf(reading, await due(reading), ({ who }) => who, ASSIGNING)
    return firstOf(own, most, ({ item }) => item)
  },
}

export const contractsDue: Teller<Reminder> = {
  right: SEES_ALL_PARTIES,
  async tell(reading) {
    // Starts from today, unlike the to-do list, which also looks DUE_DAYS back.
    const ending = toRenew(await contractsEndingSoon(reading))
    if (!ending.length) return undefined
    // The title counts all of them, while the lines name the three that end first.
    return {
      icon: '📑',
      title: `${ending.length} 份合同 30 天内到期`,
      lines: ending.slice(0, 3).map((each) => `[${kindWord(each)}] ${each.name}（${each.to}）`),
      view: 'vContractsDue',
      end: '去处理',
    }
  },
}
