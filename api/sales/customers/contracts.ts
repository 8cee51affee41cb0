/** Sales and supply contracts, and their fulfilment nodes. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { type ById, type Editing, Figure, Id, OneOf, Text } from '../../schemas'
import { type ContractFilter, NODE_KINDS, type NodeKind } from './contract-rules'
import { CONTRACT_CHOICES, type ContractState, type NodeState } from './states'
import { PartyId } from './parties'
import type { LinkedDocument } from './trade'

/** A sales contract when its party is a customer, else a supply contract. */
export interface Contract extends Omit<ContractFields, 'st' | 'term'> {
  id: number
  party: string
  /** Never follows from the dates: only a renewal or an edit changes it. */
  st: ContractState
  term?: string
}

/** Only whoever may see amounts, or enters them there, reads what it is worth. */
type Shown = Omit<Contract & Stamps, 'amount'> & { amount?: number; partyName: string }

export type ListedContract = Shown & {
  /** Days until it ends. */
  left: number
  /** The party's sales orders or purchase orders. */
  linked: number
}

export interface ContractList {
  /** What each filter finds among all contracts that the caller may see. */
  totals: Record<ContractFilter, { count: number; amount: number }>
  /** The first to end comes first. */
  list: ListedContract[]
  /** There are contracts that ended earlier. */
  more: boolean
}

export interface ContractFile {
  contract: Shown
  /** The party's own terms of payment. */
  partyTerm: string
  /** The caller may change the contract. */
  editable: boolean
  /** The customer's orders, for who may see them. */
  ordered?: { count: number; amount: number }
  documents: LinkedDocument[]
}

const Terms = {
  /** No two contracts of one party have the same number. */
  no: Text('合同编号', 60),
  name: Text('合同名称', 120),
  amount: Type.Number({ maximum: 1e12, title: '合同金额' }),
  from: Text('生效日期', 10),
  to: Text('到期日期', 10),
  sign: Text('签订日期', 10),
  term: Text('结算方式', 40),
}

export const NewContract = Type.Object({
  party: PartyId,
  ...Terms,
  /** The number is the proposed one. Where a colleague has taken it meanwhile, the next free one is given. */
  proposed: Type.Optional(Type.Boolean()),
})
export type NewContract = Static<typeof NewContract>

export const ContractFields = Type.Object({ ...Terms, st: OneOf('状态', CONTRACT_CHOICES) })
type ContractFields = Static<typeof ContractFields>

export interface ContractsApi {
  /** `?filter=&text=&expired=`. Of the contracts that have ended, the last so many, and those with an open node. */
  'GET /contract/list': { data: ContractList }
  /** `?party=&no=`. Null when there is none that the caller may see. */
  'GET /contract/detail': { data: ContractFile | null }
  /** `?party=`. What the form of a new contract begins with. */
  'GET /contract/proposal': { data: { no: string; partyName: string; term: string } }
  'POST /contract/add': { body: NewContract; data: { no: string } }
  'POST /contract/save': { body: Editing<ById, ContractFields>; data: { no: string } }
  'POST /contract/renew': { body: ById; data: { no: string } }
}

/** A dated step of a contract. */
export interface ContractNode extends Static<typeof NewNode> {
  id: number
  status: NodeState
}

export type DatedNode = ContractNode & Stamps & { left: number; flag: 'overdue' | 'soon' | '' }

export interface NodeSummary {
  n: number
  done: number
  overdue: number
  /** The open node that is due first; empty when there is none. */
  next: string
  nextDate: string
}

export const NewNode = Type.Object({
  contract: Id,
  kind: OneOf('节点类型', Object.keys(NODE_KINDS) as NodeKind[]),
  name: Text('节点名称'),
  dueDate: Text('日期', 10),
  amount: Figure('关联金额'),
  owner: Text('负责人', 50),
  /** Their user id, where they were chosen from a list, or the name is that of one member. */
  ownerId: Type.Optional(Id),
})
export const NodeDone = Type.Object({ id: Id, done: Type.Boolean() })
export const ContractIds = Type.Object({ ids: Type.Array(Id, { maxItems: 50_000 }) })

export interface NodesApi {
  /** `?contract=`, its id. By due date. */
  'GET /ctr/node/list': { data: DatedNode[] }
  /** By the contracts' ids. */
  'POST /ctr/node/summary': { body: Static<typeof ContractIds>; data: Record<number, NodeSummary> }
  'POST /ctr/node/save': { body: Static<typeof NewNode>; data: null }
  'POST /ctr/node/done': { body: Static<typeof NodeDone>; data: null }
  'POST /ctr/node/del': { body: ById; data: null }
}
