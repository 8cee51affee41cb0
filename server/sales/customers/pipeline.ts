/** Leads, which become customers, and opportunities, which move from stage to stage. */
import {
  amountOf,
  CRM_STAGES,
  funnelOf,
  type Stage,
  STAGE_KEYS,
} from '../../../api/sales/customers/crm-rules'
import {
  LeadEdit,
  type Opportunity,
  OpportunityEdit,
  type Pipeline,
  type PipelineApi,
  StageMove,
} from '../../../api/sales/customers/pipeline'
import { ById } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { declared } from '../../base/edits'
import { deleting } from '../../shell/plain-lists'
import { EDIT, firstTeam, READ } from './crm'
import { addCustomer, CUSTOMERS, seenCustomer } from './parties'
import { addRow, CONTACTS, LEADS, OPPORTUNITIES } from './records'
import { typedFigure } from './typed'

export const pipeline: Endpoints<PipelineApi> = {
  'GET /crm/lead/list': { right: READ, run: async (at) => ({ list: (await LEADS.shown(at)).toReversed() }) },

  'POST /crm/lead/save': {
    right: EDIT,
    body: LeadEdit,
    async run(change) {
      const typed = { ...declared(LeadEdit, change.body), name: checkedName(change.body.name, '线索名称') }
      const { id } = typed.id
        ? await LEADS.put(change, { ...(await leadOf(change, typed.id)), ...typed, demo: undefined })
        : await addRow(change, LEADS, { ...typed, status: 0 })
      await audit(change, typed.id ? '编辑线索' : '新增线索', typed.name)
      return { id }
    },
  },

  'POST /crm/lead/convert': {
    right: EDIT,
    body: ById,
    async run(change) {
      const lead = await leadOf(change, change.body.id)
      if (lead.status) refuse('该线索已经转为客户了')
      const { name, contact, phone, source, industry, remark } = lead
      const known = { n: name, contact, ph: phone, source, industry, note: remark }
      const { id, rid } = await addCustomer(change, { ...known, ...firstTeam(change.session) })
      await addRow(change, CONTACTS, { party: id, name: contact || name, title: '', is_primary: true, phone })
      await LEADS.put(change, { ...lead, status: 1, customer_id: rid })
      await audit(change, '线索转为客户', `${id} ${name}`)
      return { id: rid }
    },
  },

  'POST /crm/lead/del': deleting(LEADS, { right: EDIT, what: '线索', told: ({ name }) => name }),

  'GET /crm/opp/list': {
    right: READ,
    async run(at) {
      const names = new Map((await CUSTOMERS.all(at)).map(({ rid, n }) => [rid, n]))
      const list = (await OPPORTUNITIES.shown(at))
        .map((each) => ({ ...each, customer_name: names.get(each.customer_id) ?? each.customer_name }))
        .toReversed()
      const groups = STAGE_KEYS.map((stage) => {
        const own = list.filter((each) => each.stage === stage)
        return [stage, { list: own, count: own.length, amount: amountOf(own) }]
      })
      return { groups: Object.fromEntries(groups) as Pipeline['groups'], list }
    },
  },

  'POST /crm/opp/save': {
    right: EDIT,
    body: OpportunityEdit,
    async run(change) {
      const { body, session } = change
      const before = body.id ? await opportunityOf(change, body.id) : undefined
      const typed = {
        title: checkedName(body.title, '商机名称'),
        customer_id: body.customer_id,
        customer_name: await customerName(change, body.customer_id, before),
        amount: typedFigure(body.amount, '金额'),
        expect_date: checkedDay(body.expect_date, '预计成交日'),
        remark: body.remark,
        ...atStage(body.stage, before),
      }
      const { id } = before
        ? await OPPORTUNITIES.put(change, { ...before, ...typed, demo: undefined })
        : await addRow(change, OPPORTUNITIES, { ...typed, owner: session.name, owner_id: session.user })
      await audit(change, before ? '编辑商机' : '新建商机', `${typed.title} ¥${typed.amount}`)
      return { id }
    },
  },

  'POST /crm/opp/stage': {
    right: EDIT,
    body: StageMove,
    async run(change) {
      const { id, stage } = change.body
      const before = await opportunityOf(change, id)
      await OPPORTUNITIES.put(change, { ...before, ...atStage(stage, before) })
      await audit(change, '推进商机', `${before.title} → ${CRM_STAGES[stage].name}`)
      return null
    },
  },

  'POST /crm/opp/del': deleting(OPPORTUNITIES, { right: EDIT, what: '商机', told: ({ title }) => title }),

  'GET /crm/funnel': { right: READ, run: async (at) => funnelOf(await OPPORTUNITIES.shown(at)) },
}

const leadOf = async (at: Acting, id: number) =>
  (await LEADS.seen(at, id)) ?? refuse('线索不存在，或无查看权限')

const opportunityOf = async (at: Acting, id: number) =>
  (await OPPORTUNITIES.seen(at, id)) ?? refuse('商机不存在，或无查看权限')

/** What follows from a stage. An opportunity that stays won keeps the day on which it was. */
function atStage(stage: Stage, before?: Opportunity) {
  return {
    stage,
    win_rate: CRM_STAGES[stage].rate,
    won_on: stage === 'win' ? before?.won_on || dayText() : '',
  }
}

/** A new tie needs a customer that the caller sees. */
async function customerName(change: Acting, id: number, before?: Opportunity) {
  if (before?.customer_id === id) return before.customer_name
  return id ? (await seenCustomer(change, id)).n : ''
}
