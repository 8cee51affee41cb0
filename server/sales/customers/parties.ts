/**
 * The company's customers, and what they share with the archive's suppliers. Owner, collaborators and managers see a
 * record; nobody else does.
 */
import { ASSIGNING } from '../../../api/sales/customers/duties'
import type { Edit } from '../../../api/edits'
import type { Stamps } from '../../../api/lists'
import { bareName } from '../../../api/names'
import { TypedTeam } from '../../../api/sales/customers/archive'
import type { Customer, Party, Team } from '../../../api/sales/customers/parties'
import {
  customerId,
  partyName,
  mayOpenParty,
  kindOf,
  pickerNames,
} from '../../../api/sales/customers/party-rules'
import { timeText } from '../../../api/times'
import { heard } from '../../base/hears'
import { type Caller, mayUse } from '../../base/caller'
import { edited } from '../../base/edits'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, type List, list } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { activeMembers, checkedName, memberByName } from '../../org/people'
import { checkColleague } from '../../org/typed-names'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { demoCustomers } from './demo-parties'

export const CUSTOMERS = list('customers', {
  held: true,
  read: 'member',
  visible: mayOpenParty,
  demo: demoCustomers,
})

const NO_TEAM: Team = { owner: '', ownerId: 0, collabs: [], collabIds: [] }

/** A salesperson can't name an owner, and would lose sight of an unassigned customer: so it begins as theirs. */
export function firstTeam(caller: Caller): Team {
  return mayUse(caller, ASSIGNING) ? NO_TEAM : { ...NO_TEAM, owner: caller.name, ownerId: caller.user }
}

/** The list that holds the record of this id. */
export const listOf = (id: string) => (kindOf(id) === 'customer' ? CUSTOMERS : SUPPLIERS) as List<Party>

/** Whatever reads or changes a record, or what hangs on it, begins with this. */
export async function seenParty(reading: Acting, id: string): Promise<Party & Stamps> {
  return (await listOf(id).seen(reading, id)) ?? refuse('档案不存在，或无查看权限')
}

export const seenCustomer = (reading: Acting, rid: number) =>
  seenParty(reading, customerId(rid)) as Promise<Customer & Stamps>

/** What lists call these customers, or all, by id: of two with one name, each says which it is. */
export async function namesOfCustomers(reading: InCompany, some?: readonly Customer[]) {
  const all = await CUSTOMERS.all(reading)
  const names = new Set(some?.map(({ name }) => name.trim()))
  const named = some ? all.filter(({ name }) => names.has(name.trim())) : all
  return new Map([...pickerNames(named)].map(([{ id }, name]) => [id, name]))
}

/** The customers of these bills or orders. */
export async function customersOf(reading: InCompany, rows: readonly { party: string }[]) {
  const ids = new Set(rows.map(({ party }) => party))
  return (await CUSTOMERS.all(reading)).filter(({ id }) => ids.has(id))
}

declare module '../../base/hears' {
  interface Hears {
    /** What was entered under a name alone becomes the customer's, as there is a record of that name now. */
    customerAdded(change: InCompany, customer: Customer): Promise<void>
  }
}

/** Every way of making a customer ends here. What `fields` leaves out is empty, and nobody is in charge. */
export async function addCustomer(change: InCompany, fields: Pick<Customer, 'name'> & Partial<Customer>) {
  const id = await CUSTOMERS.newKey(change, customerId)
  await CUSTOMERS.put(change, {
    ...NO_TEAM,
    short_name: '',
    type: '',
    industry: '',
    source: '',
    level: 'B 级',
    contact: '',
    phone: '',
    addr: '',
    taxno: '',
    credit: 0,
    term: '月结 30 天',
    st: '合作中',
    remark: '',
    nextFollow: '',
    amt: 0,
    back: 0,
    cnt: 0,
    ...fields,
    id,
    rid: Number(id.slice(2)),
    name: checkedName(fields.name, '客户名称'),
    createdAt: timeText(),
  })
  for (const take of heard('customerAdded')) await take(change, (await CUSTOMERS.get(change, id))!)
  return (await CUSTOMERS.get(change, id))!
}

/** Answers how to show who is in charge of a record: by the names that they have today. */
export async function teamsNow(reading: InCompany) {
  const names = new Map((await activeMembers(reading)).map(({ id, name }) => [id, name]))
  return <Of extends Team>(record: Of): Of => ({
    ...record,
    owner: names.get(record.ownerId) ?? record.owner,
    collabs: record.collabs.map((name, at) => names.get(record.collabIds[at]!) ?? name),
  })
}

/** The team after an edit by names. Whoever was on it keeps their id, also beside a namesake. */
export async function editedTeam(change: InCompany, stored: Team, edit: Edit<TypedTeam>) {
  const before = (await teamsNow(change))(stored)
  const { owner, collabs } = edited(TypedTeam, { owner: before.owner, collabs: before.collabs.join() }, edit)
  const known = new Map(before.collabs.map((name, at) => [name, before.collabIds[at]]))
  known.set(before.owner, before.ownerId)
  async function idOf(name: string) {
    const id = known.get(name) || (await memberByName(change, checkedName(name)))?.id
    if (!id && (await activeMembers(change)).some((each) => bareName(each.name) === bareName(name)))
      refuse(`有多位成员叫「${name}」，请在档案里用「分配」选择`)
    if (!id && !known.has(name)) await checkColleague(change, name)
    return id ?? 0
  }
  const team: Team = { ...NO_TEAM, owner: owner.trim(), collabIds: [] }
  if (team.owner) team.ownerId = await idOf(team.owner)
  // An unchanged text is not taken apart again: it may hold namesakes, or a name with a blank.
  if (collabs === before.collabs.join())
    return { ...team, collabs: before.collabs, collabIds: before.collabIds }
  team.collabs = [...new Set(collabs.split(/[,，、\s]+/).filter(Boolean))]
  for (const name of team.collabs) team.collabIds.push(await idOf(name))
  return team
}

/** Whoever is put in charge of a record hears of it. */
export async function tellOwner(change: Acting, before: Party, after: Party) {
  const { id, ownerId } = after
  if (!ownerId || ownerId === before.ownerId || ownerId === change.session.user) return
  await notify(
    change,
    ownerId,
    `👤 新的${kindOf(id) === 'customer' ? '客户' : '供应商'}由你负责`,
    `${partyName(after)}（${change.session.name} 分配）`,
    '档案',
    id,
  )
}

const partyDuty = (what: string, parties: List<Party>) =>
  dependOnPeople(what, {
    find: async (reading, { userId }) =>
      (await parties.all(reading)).filter(({ ownerId }) => ownerId !== 0 && ownerId === userId),
    name: partyName,
    right: ASSIGNING,
    // Several stand together in their list.
    tells: { kind: '档案', record: ([first, ...others]) => (others.length ? first!.id[0] : first!.id) },
    pass(change, party, { id, name }) {
      const isOther = (_: unknown, at: number) => party.collabIds[at] !== id
      const collabs = party.collabs.filter(isOther)
      const collabIds = party.collabIds.filter(isOther)
      return parties.put(change, { ...party, owner: name, ownerId: id, collabs, collabIds })
    },
  })
export const customerDuty = partyDuty('客户', CUSTOMERS as List<Party>)
export const supplierDuty = partyDuty('供应商', SUPPLIERS as List<Party>)
