/** A contract's fulfilment nodes: deliveries, payments, acceptances. */
import { groupBy } from '../../../api/groups'
import type { Stored } from '../../../api/records'
import { daysLeft } from '../../../api/sales/customers/contract-rules'
import {
  type Contract,
  ContractIds,
  type DatedNode,
  NewNode,
  NodeDone,
  type NodesApi,
  type NodeSummary,
} from '../../../api/sales/customers/contracts'
import { ASSIGNING } from '../../../api/sales/customers/duties'
import { NODE_STATES } from '../../../api/sales/customers/states'
import { ById } from '../../../api/schemas'
import { isDay } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { activeMembers, memberById } from '../../org/people'
import { checkColleague, theOneCalled } from '../../org/typed-names'
import { contractOf, contractParty, contractsNaming, hasAllContracts, readsAmounts } from './contracts'
import { listOf } from './parties'
import { addRow, CONTRACTS, NODES } from './records'

/** An open node is "soon" from so many days before its date. */
const SOON = 7

export const nodes: Endpoints<NodesApi> = {
  'GET /ctr/node/list': {
    right: 'member',
    // The contract's number arrives as text in the query, and contractOf checks that the caller
    // may view it before any node is read.
    async run(reading, { contract }) {
      const { id, party } = await contractOf(reading, Number(contract), 'view')
      const own = dated(await NODES.all(reading, { of: id }))
      const open = readsAmounts(reading.session, (await listOf(party).get(reading, party))!)
      // Whoever may see the contract but not its amounts still gets every node, with zero in place
      // of the amount, so the shape of the answer stays the same.
      return open ? own : own.map((node) => ({ ...node, amount: 0 }))
    },
  },

  'POST /ctr/node/summary': {
    right: 'member',
    body: ContractIds,
    // It only reads, so it doesn't hold the database as a change would.
    async steps(reading, { ids }) {
      // Contracts that don't exist or that the caller may not see are left out of the answer
      // without a refusal, so the caller can't count on an entry for each id asked for.
      const wanted = new Set(ids)
      const open = await openContracts(
        reading,
        (await CONTRACTS.all(reading)).filter(({ id }) => wanted.has(id)),
      )
      // Sorting by date comes before grouping because summaryOf takes the first open node of a
      // group as the next one.
      const byContract = groupBy(dated(await NODES.all(reading)), ({ contract }) => contract)
      return Object.fromEntries(open.map(({ id }) => [id, summaryOf(byContract.get(id) ?? [])]))
    },
  },

  'POST /ctr/node/save': {
    right: 'member',
    body: NewNode,
    again: true,
    async run(change, body) {
      const { contract: id, kind, dueDate, amount, owner } = body
      const contract = await contractOf(change, id, 'edit')
      const name = body.name.trim() || refuse('请填节点名称')
      if (!isDay(dueDate)) refuse('请选日期')
      // A chosen id goes before a typed name. A name that leads to no member goes through
      // checkColleague, and if that lets it pass, the node keeps the text without an ownerId and
      // nobody is notified.
      const responsible = body.ownerId
        ? await memberById(change, body.ownerId)
        : theOneCalled(await activeMembers(change), owner)
      if (owner && !responsible) await checkColleague(change, owner)
      const node = await addRow(change, NODES, {
        contract: id,
        kind,
        name,
        dueDate,
        amount,
        owner,
        ownerId: responsible?.id,
        status: '待完成',
      })
      // Nobody is told of a node they gave themselves. The notice carries the key from recordOf,
      // by which finishing or deleting the node settles it later.
      if (responsible && responsible.id !== change.session.user)
        await notify(
          change,
          responsible.id,
          '📌 合同节点由你负责',
          `${contract.name}：${name}（${dueDate}）`,
          '履约',
          recordOf(contract, node),
        )
      await audit(change, '添加履约节点', `${contract.no} ${name}`)
    },
  },

  'POST /ctr/node/done': {
    right: 'member',
    body: NodeDone,
    // The person responsible may mark a node without the right to edit its contract. Reopening
    // goes the same way but sends no new notice.
    async run(change, { id, done }) {
      const { node, contract } = await ownNode(change, id, { orResponsible: true })
      await NODES.put(change, { ...node, status: done ? '已完成' : '待完成' })
      if (done) await settleNoticesOf(change, '履约', recordOf(contract, node))
      await audit(change, done ? '完成履约节点' : '重开履约节点', `${contract.no} ${node.name}`)
    },
  },

  'POST /ctr/node/del': {
    right: 'member',
    body: ById,
    // Being responsible isn't enough here: deleting needs the right to edit the contract. The node
    // is fetched before it is removed, as its id and name are still needed for the notice and the
    // audit entry.
    async run(change, { id }) {
      const { node, contract } = await ownNode(change, id)
      await NODES.remove(change, node.id)
      await settleNoticesOf(change, '履约', recordOf(contract, node))
      await audit(change, '删除履约节点', `${contract.no} ${node.name}`)
    },
  },
}

export const contractNodeDuty = dependOnPeople('合同履约节点', {
  // Only open nodes are passed on; finished ones keep the name of whoever was responsible. The
  // first test skips nodes that have no ownerId.
  find: async (reading, { userId }) =>
    (await NODES.all(reading)).filter(
      ({ ownerId, status }) => ownerId && ownerId === userId && !NODE_STATES[status].done,
    ),
  name: ({ name }) => name,
  right: ASSIGNING,
  tells: { kind: '履约' },
  // Name and id change together, as the list shows the one while rights and notices go by the
  // other.
  pass: (change, node, { id, name }) => NODES.put(change, { ...node, owner: name, ownerId: id }),
})

/** Of these contracts, the ones that the caller may see. */
async function openContracts(change: Acting, contracts: Stored<'contracts'>[]) {
  if (hasAllContracts(change.session, 'view')) return contracts
  const open = new Set<string>()
  // The right is asked for once per party, however many contracts it has. Contracts that name the
  // caller are added at the end, even where the party itself is closed to them.
  for (const party of new Set(contracts.map(({ party }) => party)))
    if (await contractParty(change, party, 'view')) open.add(party)
  const naming = await contractsNaming(change)
  return contracts.filter(({ id, party }) => open.has(party) || naming.has(id))
}

/** A node of a contract that the caller may change. Who is responsible for the node also says when it is done. */
async function ownNode(change: Acting, id: number, { orResponsible = false } = {}) {
  const node = (await NODES.get(change, id)) ?? refuse('该节点不存在，可能已被删除')
  // Responsibility lowers the demand from edit to view but doesn't replace it: contractOf still
  // has to let the caller see the contract.
  const isResponsible = orResponsible && node.ownerId === change.session.user
  return { node, contract: await contractOf(change, node.contract, isResponsible ? 'view' : 'edit') }
}

/** By this, a notice names a node. */
const recordOf = ({ party, no }: Pick<Contract, 'party' | 'no'>, { id }: { id: number }) =>
  [party, id, no].join(' ')

/**
 * Adds the days left and the flag, which are worked out at each reading and not stored, and puts
 * the earliest date first.
 */
function dated(all: Stored<'contractNodes'>[]): DatedNode[] {
  return all
    .map((node): DatedNode => {
      const left = daysLeft(node.dueDate)
      // With SOON at 7, an open node is overdue at -1, soon from 0 to 7 and without a flag at 8. A
      // finished node has no flag, however late it was.
      const isPressing = !NODE_STATES[node.status].done && left <= SOON
      return { ...node, left, flag: isPressing ? (left < 0 ? 'overdue' : 'soon') : '' }
    })
    .sort((a, b) => a.left - b.left)
}

/**
 * Expects the nodes of one contract in the order that dated gives them. The demonstration's three
 * nodes yield n 3, done 1, overdue 0 and the payment due in 5 days as next. Without open nodes,
 * the next name and date are empty texts.
 */
function summaryOf(own: DatedNode[]): NodeSummary {
  const open = own.filter(({ status }) => !NODE_STATES[status].done)
  return {
    n: own.length,
    done: own.length - open.length,
    overdue: open.filter(({ flag }) => flag === 'overdue').length,
    next: open[0]?.name ?? '',
    nextDate: open[0]?.dueDate ?? '',
  }
}
