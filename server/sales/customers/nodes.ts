/** A contract's fulfilment nodes: deliveries, payments, acceptances. */
import { groupBy } from '../../../api/groups'
import type { Stored } from '../../../api/lists'
import { daysLeft } from '../../../api/sales/customers/contract-rules'
import {
  ContractNumbers,
  type DatedNode,
  NewNode,
  NodeDone,
  type NodesApi,
  type NodeSummary,
} from '../../../api/sales/customers/contracts'
import { ById } from '../../../api/schemas'
import { isDay } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { type Access, contractParty, hasAllContracts } from './contracts'
import { addRow, CONTRACTS, NODES } from './records'

/** An open node is "soon" from so many days before its date. */
const SOON = 7

export const nodes: Endpoints<NodesApi> = {
  'GET /ctr/node/list': {
    right: 'member',
    async run(at) {
      const { cno = '' } = at.query
      await contractNumbered(at, 'view', cno)
      return dated(await openTo(at, 'view', await NODES.all(at, { of: cno })))
    },
  },

  'POST /ctr/node/summary': {
    right: 'member',
    body: ContractNumbers,
    // It only reads, so it doesn't hold the database as a change would.
    async steps(at) {
      const byNumber = groupBy(dated(await openTo(at, 'view', await NODES.all(at))), ({ cno }) => cno)
      return Object.fromEntries(at.body.nos.map((no) => [no, summaryOf(byNumber.get(no) ?? [])]))
    },
  },

  'POST /ctr/node/save': {
    right: 'member',
    body: NewNode,
    async run(change) {
      const { cno, kind, dueDate, amount, owner } = change.body
      const { party } = await contractNumbered(change, 'edit', cno, change.body.party)
      const name = change.body.name.trim() || refuse('请填节点名称')
      if (!isDay(dueDate)) refuse('请选日期')
      await addRow(change, NODES, { party, cno, kind, name, dueDate, amount, owner, status: '待完成' })
      await audit(change, '添加履约节点', `${cno} ${name}`)
      return null
    },
  },

  'POST /ctr/node/done': {
    right: 'member',
    body: NodeDone,
    async run(change) {
      const { id, done } = change.body
      const node = await ownNode(change, id)
      await NODES.put(change, { ...node, status: done ? '已完成' : '待完成' })
      await audit(change, done ? '完成履约节点' : '重开履约节点', `${node.cno} ${node.name}`)
      return null
    },
  },

  'POST /ctr/node/del': {
    right: 'member',
    body: ById,
    async run(change) {
      const node = await ownNode(change, change.body.id)
      await NODES.remove(change, node.id)
      await audit(change, '删除履约节点', `${node.cno} ${node.name}`)
      return null
    },
  },
}

const NO_CONTRACT = '未找到合同，或无权管理它的履约节点'

/** The contracts or nodes that are the caller's. Typing another party's number into one's own contract opens nothing. */
async function openTo<Row extends { party: string }>(at: Acting, access: Access, rows: Row[]) {
  if (hasAllContracts(at.session, access)) return rows
  const open = new Set<string>()
  for (const party of new Set(rows.map(({ party }) => party)))
    if (await contractParty(at, party, access)) open.add(party)
  return rows.filter(({ party }) => open.has(party))
}

async function contractNumbered(at: Acting, access: Access, cno: string, party?: string) {
  const numbered = (await CONTRACTS.all(at, { of: party })).filter(({ no }) => no === cno)
  return (await openTo(at, access, numbered))[0] ?? refuse(NO_CONTRACT)
}

async function ownNode(change: Acting, id: number) {
  const node = (await NODES.get(change, id)) ?? refuse('该节点不存在，可能已被删除')
  return (await contractParty(change, node.party, 'edit')) ? node : refuse(NO_CONTRACT)
}

function dated(all: Stored<'contractNodes'>[]): DatedNode[] {
  return all
    .map((node): DatedNode => {
      const left = daysLeft(node.dueDate)
      const isPressing = node.status !== '已完成' && left <= SOON
      return { ...node, left, flag: isPressing ? (left < 0 ? 'overdue' : 'soon') : '' }
    })
    .sort((a, b) => a.left - b.left)
}

function summaryOf(own: DatedNode[]): NodeSummary {
  const open = own.filter(({ status }) => status !== '已完成')
  return {
    n: own.length,
    done: own.length - open.length,
    overdue: open.filter(({ flag }) => flag === 'overdue').length,
    next: open[0]?.name ?? '',
    nextDate: open[0]?.dueDate ?? '',
  }
}
