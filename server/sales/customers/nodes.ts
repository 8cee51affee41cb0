/** A contract's fulfilment nodes: deliveries, payments, acceptances. */
import type { Stored } from '../../../api/lists'
import { ById } from '../../../api/sales/customers/archive'
import { daysLeft, isDay } from '../../../api/sales/customers/contract-rules'
import {
  ContractNumbers,
  type DatedNode,
  NewNode,
  NodeDone,
  type NodesApi,
  type NodeSummary,
} from '../../../api/sales/customers/contracts'
import { type Endpoints, refuse } from '../../base/endpoints'
import { groupBy } from '../../base/groups'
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
      await checkNumber(at, cno, 'view')
      return dated(await NODES.all(at, { of: cno }))
    },
  },

  'POST /ctr/node/summary': {
    right: 'member',
    body: ContractNumbers,
    // It only reads, so it doesn't hold the database as a change would.
    async steps(at) {
      const isOpenTo = await numbersOpenTo(at, 'view')
      const byNumber = groupBy(dated(await NODES.all(at)), ({ cno }) => cno)
      const summaries = []
      for (const no of at.body.nos) {
        const own = byNumber.get(no)
        summaries.push([no, summaryOf(own && (await isOpenTo(no)) ? own : [])] as const)
      }
      return Object.fromEntries(summaries)
    },
  },

  'POST /ctr/node/save': {
    right: 'member',
    body: NewNode,
    async run(change) {
      const { cno, kind, dueDate, amount, owner } = change.body
      await checkNumber(change, cno, 'edit')
      const name = change.body.name.trim() || refuse('请填节点名称')
      if (!isDay(dueDate)) refuse('请选日期')
      await addRow(change, NODES, { cno, kind, name, dueDate, amount, owner, status: '待完成' })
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

/** Typing another party's number into one's own contract opens nothing: every contract of the number must be the caller's. */
async function numbersOpenTo(at: Acting, access: Access) {
  const byNumber = groupBy(await CONTRACTS.all(at), ({ no }) => no)
  return async (no: string) => {
    if (!hasAllContracts(at.session, access))
      for (const { party } of byNumber.get(no) ?? [])
        if (!(await contractParty(at, party, access))) return false
    return byNumber.has(no)
  }
}

async function checkNumber(at: Acting, cno: string, access: Access) {
  const isOpenTo = await numbersOpenTo(at, access)
  if (!(await isOpenTo(cno))) refuse('未找到合同，或无权管理它的履约节点')
}

async function ownNode(change: Acting, id: number) {
  const node = (await NODES.get(change, id)) ?? refuse('该节点不存在，可能已被删除')
  await checkNumber(change, node.cno, 'edit')
  return node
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
