/** Saving flows, whichever designer drew them, with their history and their statistics. */
import type { Field, Flow } from '../../../api/approval/model'
import { isEdit } from '../../../api/edits'
import {
  DesignFields,
  FlowCopy,
  FlowSaving,
  type FlowsApi,
  type FlowStats,
  Summaries,
  SummaryFields,
} from '../../../api/approval/forms/flows'
import { flowFault, summaryOf } from '../../../api/approval/forms/rules'
import { templateOf } from '../../../api/approval/templates'
import { timeText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { type Acting, type InCompany, list } from '../../base/lists'
import { isEmployee, type Who } from '../../../api/org/who'
import { RUNS_COMPANY } from '../../../api/rights'
import { dependOnPeople } from '../../org/duties'
import { checkedName, ownerOf } from '../../org/people'
import { FLOWS, TEMPLATES } from './lists'
import { guardFlow, peopleCheck } from './rights'
import { notingNames } from './condition-names'

const MOST_SNAPSHOTS = 40

const FLOW_HISTORY = list('flowHistory', { read: 'member', of: ({ flow }) => flow })

export const flows: Endpoints<FlowsApi> = {
  'POST /approval/flow/save': {
    right: 'member',
    body: FlowSaving,
    async run(change, body) {
      await guardFlow(change)
      const type = checkedName(body.type, '单据名称')
      const before = (await FLOWS.all(change)).find((each) => each.type === type)
      if (before && !isEdit(body)) refuse(`「${type}」刚有了审批流程，请载入最新流程后再保存`)
      const design = isEdit(body) ? edited(DesignFields, before ?? refuse('审批流程不存在'), body) : body
      const flow = await putFlow(change, before ?? newFlow(type), design, await fieldsOf(change, type))
      await snapFlow(change, flow)
      await audit(change, '保存审批流程', `${type} · ${flow.nodes.length} 个节点`)
    },
  },

  'POST /approval/flow/copy': {
    right: 'member',
    body: FlowCopy,
    async run(change, body) {
      await guardFlow(change)
      const { from, to } = body
      if (!to.length) refuse('请选择目标单据')
      for (const seen of to) {
        const target = (await unchangedFlow(change, seen)) ?? refuse('审批流程不存在')
        await putFlow(change, target, body, await fieldsOf(change, target.type))
      }
      await audit(change, '复制审批流程', `${from} → ${to.map(({ type }) => type).join('、')}`)
    },
  },

  'POST /approval/flow/conds': {
    right: 'member',
    body: Summaries,
    async run(change, { flows }) {
      await guardFlow(change)
      const all = await FLOWS.all(change)
      for (const edit of flows) {
        const flow = all.find(({ type }) => type === edit.type) ?? refuse('审批流程不存在')
        await FLOWS.put(change, { ...flow, cond: edited(SummaryFields, { cond: flow.cond }, edit).cond })
      }
    },
  },

  'GET /approval/flow/stats': {
    right: 'member',
    async run(reading, { type }) {
      await guardFlow(reading)
      return statistics(reading, type || refuse('审批流程不存在'))
    },
  },

  'GET /approval/owner': {
    right: 'member',
    async run(reading) {
      const { id, name } = await ownerOf(reading)
      return { id, name }
    },
  },
}

export type Design = Pick<Flow, 'nodes' | 'readers' | 'ccs' | 'limit'>

export const newFlow = (type: string) => ({ id: `f${newId()}`, type })

/** The one way by which a design becomes a flow. It refuses a design that wouldn't run as it is drawn. */
export async function putFlow(
  change: InCompany,
  { id, type }: Pick<Flow, 'id' | 'type'>,
  design: Design,
  fields: readonly Field[] | undefined,
) {
  const checked = await peopleCheck(change)
  const noted = await notingNames(change, type)
  const nodes = design.nodes.map(({ standIns, ...node }) => ({
    ...node,
    ...(standIns && (node.atype ?? 'member') === 'member' && { standIns }),
    conds: node.conds?.map((each) => noted(each, fields)),
    bconds: node.bconds?.map((each) => noted(each, fields)),
    name: checkedName(node.name, '节点名称'),
    users: (node.atype ?? 'member') === 'member' ? checked(node.users) : [],
    nextUsers: node.nextUsers && checked(node.nextUsers),
  }))
  const fault = flowFault(nodes, fields)
  if (fault) refuse(`「${type}」的流程无法按设计流转\n${fault}`)
  const [readers, ccs] = [checked(design.readers), checked(design.ccs)]
  return FLOWS.put(change, { id, type, cond: summaryOf(nodes), limit: design.limit, readers, ccs, nodes })
}

export async function snapFlow(change: Acting, { id: flow, nodes, readers, ccs, limit }: Flow) {
  const made = { id: newId(), at: timeText(), by: change.session.name }
  await FLOW_HISTORY.put(change, { ...made, flow, nodes, readers, ccs, limit })
  for (const { id } of (await FLOW_HISTORY.all(change)).slice(0, -MOST_SNAPSHOTS))
    await FLOW_HISTORY.remove(change, id)
}

/** The flow of that type, or none where the sender saw none. Refuses when the sender has seen another state. */
async function unchangedFlow(change: InCompany, { type, rev }: { type: string; rev: number }) {
  const flow = (await FLOWS.all(change)).find((each) => each.type === type)
  if ((flow?.rev ?? 0) !== rev) refuse(`「${type}」的流程刚被其他人修改过，请载入最新流程后再保存`)
  return flow
}

async function fieldsOf(reading: InCompany, type: string) {
  return templateOf(await TEMPLATES.all(reading), type)?.fields
}

async function statistics({ sql, session: { company } }: InCompany, type: string): Promise<FlowStats> {
  const [length, now] = [Array.from(type).length, Date.now()]
  const [counts] = await sql<Pick<FlowStats, 'documents' | 'pending' | 'overdue'>>`
    select count(*) as documents, count(due_at) as pending, count(case when due_at < ${now} then 1 end) as overdue
    from approval_documents where company = ${company} and substr(type, 1, ${length}) = ${type}`
  const overdue = await sql<{ no: string }>`select no from approval_documents
    where company = ${company} and due_at < ${now} and substr(type, 1, ${length}) = ${type} order by due_at limit 50`
  const nodes = await sql<FlowStats['nodes'][number]>`
    select s.node as name, count(*) as count, count(case when s.ok = 1 then 1 end) as pass,
      sum(s.hours) as sum, max(s.hours) as max
    from approval_steps s
    where s.company = ${company} and s.kind = 'decision' and s.doc in (
      select id from approval_documents where company = ${company} and substr(type, 1, ${length}) = ${type})
    group by s.node`
  return { ...counts!, overdueNumbers: overdue.map(({ no }) => no), nodes }
}

/** Until they are given to somebody else, the company's owner stands in. */
export const flowDuty = dependOnPeople('审批流程', {
  find: async (reading, person) =>
    (await FLOWS.all(reading)).filter(({ nodes, readers, ccs }) =>
      [readers, ccs, ...nodes.flatMap(({ users, nextUsers = [] }) => [users, nextUsers])]
        .flat()
        .some((who) => isEmployee(who, person)),
    ),
  name: ({ type }) => type,
  right: RUNS_COMPANY,
  pass(change, flow, { id, name }, person) {
    const passed = (people: readonly Who[]) => [
      ...new Map(
        people.map((who) => (isEmployee(who, person) ? { id, name } : who)).map((who) => [keyOf(who), who]),
      ).values(),
    ]
    const nodes = flow.nodes.map((node) => ({
      ...node,
      users: passed(node.users),
      nextUsers: node.nextUsers && passed(node.nextUsers),
    }))
    return FLOWS.put(change, { ...flow, nodes, readers: passed(flow.readers), ccs: passed(flow.ccs) })
  },
})

const keyOf = ({ id, emp, name }: Who) => id || (emp ?? name)
