/** What both sides read from a customer or supplier, and who sees one. */
import { type Holder, mayUse } from '../../rights'
import { SEES_ALL_PARTIES } from './duties'
import { groupBy } from '../../groups'
import { round } from '../../money'
import { toldApart } from '../../namesakes'
import type { Customer, Party, PartyKind, Team } from './parties'
import { customerState } from './states'

export const kindOf = (id: string): PartyKind => (id.startsWith('C') ? 'customer' : 'supplier')
export const isCustomer = (party: Party): party is Customer => 'rid' in party
export const customerId = (rid: number) => `C-${String(rid).padStart(3, '0')}`

export const partyName = ({ name }: Party) => name
export const partyPhone = (party: Party) => (isCustomer(party) ? party.phone : party.tel)
export const partyTag = (party: Party) =>
  isCustomer(party) ? party.type || party.industry || '其他' : party.cat

/** What pickers call each record. Of two with one name, the phone's end, the city and the id say which is which. */
export const pickerNames = <Some extends Party>(parties: readonly Some[]) =>
  toldApart(parties, partyName, (party) => {
    const [end] = /\d{4}$/.exec(partyPhone(party)) ?? []
    const [, city] = /(?:^|省|区)([^省区]{2,5}?市)/.exec(party.addr) ?? []
    return [end && `尾号 ${end}`, city, party.id].filter(Boolean).join(' · ')
  })

export function isOnTeam({ ownerId, collabIds }: Team, user: number) {
  return user > 0 && (ownerId === user || collabIds.includes(user))
}

export function mayOpenParty(team: Team, caller: Holder & { user: number }) {
  return mayUse(caller, SEES_ALL_PARTIES) || isOnTeam(team, caller.user)
}

/** What the customer still has to pay. */
export function cusDue({ realDue, amt, back }: Customer) {
  return realDue ?? Math.max(0, round(amt - back))
}

export const USUAL_TERM = '月结 30 天'

/** The days that the terms of payment allow: 60 for "月结 60 天", none for "现款". */
export function daysOfTerm(term: string) {
  return Number(/\d+/.exec(term || USUAL_TERM)?.[0] ?? 0)
}

export const termOfDays = (days: number) => (days ? `月结 ${days} 天` : '现款')

/** The figures at the head of an archive list. `cats` counts the suppliers of each category. */
export function archiveTotals(parties: readonly Party[]) {
  const customers = parties.filter(isCustomer)
  const cats = parties.flatMap((party) => (isCustomer(party) ? [] : party.cat || []))
  return {
    all: parties.length,
    active: customers.filter((each) => customerState(each).active).length,
    paused: customers.filter((each) => customerState(each).paused).length,
    levelA: customers.filter(({ level }) => level.includes('A')).length,
    cats: Object.fromEntries([...groupBy(cats, String)].map(([cat, own]) => [cat, own.length])),
  }
}
export type ArchiveTotals = ReturnType<typeof archiveTotals>
