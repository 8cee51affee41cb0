/** Leads, which become customers, and opportunities, which move from stage to stage. */
import { yuan } from '../../../api/money'
import { isEdit } from '../../../api/edits'
import {
  amountOf,
  CRM_STAGES,
  funnelOf,
  type Stage,
  STAGE_KEYS,
} from '../../../api/sales/customers/crm-rules'
import {
  type Lead,
  LeadFields,
  type Opportunity,
  OpportunityFields,
  type Pipeline,
  type PipelineApi,
  StageMove,
} from '../../../api/sales/customers/pipeline'
import { LEAD_STATES } from '../../../api/sales/customers/states'
import { ById, Editing, Id, Saving } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { declared } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { checkedName } from '../../org/people'
import { deleting, saving } from '../../base/plain-lists'
import { EDIT, READ } from './crm'
import { addCustomer, CUSTOMERS, firstTeam, seenCustomer } from './parties'
import { addRow, CONTACTS, LEADS, OPPORTUNITIES } from './records'

/**
 * `saving` and `deleting` receive this while the module loads, so it has to stand above the
 * endpoints. `READINGS`, `leadOf` and `opportunityOf` may stand below them, because they are read
 * only once an endpoint runs.
 */
const leads = { right: EDIT, what: '线索', describe: ({ name }: Lead) => name }

export const pipeline: Endpoints<PipelineApi> = {
  'GET /crm/lead/list': {
    right: READ,
    run: async (reading) => ({ list: (await LEADS.shown(reading)).toReversed() }),
  },

  'POST /crm/lead/save': saving(LEADS, {
    ...leads,
    fields: LeadFields,
    // The cast keeps the literal type 0, which would otherwise widen to number. Converting later
    // stores status 1.
    fresh: async (change) => ({ id: await LEADS.newKey(change, Number), status: 0 as const }),
    check: ({ name }) => checkedName(name, '线索名称'),
  }),

  'POST /crm/lead/convert': {
    right: EDIT,
    body: ById,
    async run(change, body) {
      // A colleague who has just converted it may be the only one who still sees it.
      const stored = await LEADS.get(change, body.id)
      // A lead that isn't stored passes this test and is refused by `leadOf` below.
      if (stored && !LEAD_STATES[stored.status].open) refuse('该线索已经转为客户了')
      const lead = await leadOf(change, body.id)
      const { name, contact, phone, source, industry, remark } = lead
      // Named one by one so that the lead's own `id`, `status` and `customer_id` don't reach the
      // new customer.
      const known = { name, contact, phone, source, industry, remark }
      // The customer has two keys: the text `id`, under which contacts are filed as `party`, and
      // the number `rid`, to which leads and opportunities refer as `customer_id`.
      const { id, rid } = await addCustomer(change, { ...known, ...firstTeam(change.session) })
      // A lead without a contact person still yields a primary contact, under the lead's own name.
      await addRow(change, CONTACTS, { party: id, name: contact || name, title: '', is_primary: true, phone })
      // From here on the lead is visible only to those who see the new customer, because
      // `customer_id` is set.
      await LEADS.put(change, { ...lead, status: 1, customer_id: rid })
      await audit(change, '线索转为客户', `${id} ${name}`)
      return { id: rid }
    },
  },

  'POST /crm/lead/del': deleting(LEADS, leads),

  'GET /crm/opp/list': {
    right: READ,
    async run(reading, query) {
      // Keyed by `rid`, so that a renamed customer shows its present name. The name stored with
      // the opportunity serves where no customer has that number.
      const names = new Map((await CUSTOMERS.all(reading)).map(({ rid, name }) => [rid, name]))
      const newest = limitOf(query.newest, Number.MAX_SAFE_INTEGER)
      const all = (await OPPORTUNITIES.shown(reading)).toReversed()
      // Going through the stage keys, not the rows, gives a stage without opportunities its entry,
      // too.
      const groups = STAGE_KEYS.map((stage) => {
        const own = all.filter((each) => each.stage === stage)
        const list = own
          .slice(0, newest)
          .map((each) => ({ ...each, customer_name: names.get(each.customer_id) ?? each.customer_name }))
        // Count and amount cover the whole stage, not the cut list: with 5 opportunities and a
        // limit of 2, the list has 2 and the count says 5.
        return [stage, { list, count: own.length, amount: amountOf(own) }]
      })
      return Object.fromEntries(groups) as Pipeline
    },
  },

  'POST /crm/opp/save': {
    right: EDIT,
    body: Saving({ id: Id }, OpportunityFields),
    async run(change, body) {
      const { session } = change
      // Read before the change, since the earlier customer and winning day decide what is stored
      // below. It also refuses an opportunity that the caller doesn't see.
      const before = isEdit(body) ? await opportunityOf(change, body.id) : undefined
      const opportunity = isEdit(body)
        ? await OPPORTUNITIES.edited(change, body.id, OpportunityFields, body, READINGS)
        : {
            ...declared(OpportunityFields, body),
            id: await OPPORTUNITIES.newKey(change, Number),
            owner: session.name,
            owner_id: session.user,
          }
      // The properties after the spread replace those of the same name, so the win rate and the
      // winning day follow from the stage, whatever the row held.
      const { id, title, amount } = await OPPORTUNITIES.put(change, {
        ...opportunity,
        title: checkedName(opportunity.title, '商机名称'),
        customer_name: await customerName(change, opportunity.customer_id, before),
        expect_date: checkedDay(opportunity.expect_date, '预计成交日'),
        ...atStage(opportunity.stage, before),
      })
      await audit(change, before ? '编辑商机' : '新建商机', `${title} ${yuan(amount)}`)
      return { id }
    },
  },

  'POST /crm/opp/stage': {
    right: EDIT,
    body: Editing({ id: Id }, StageMove),
    async run(change, body) {
      const before = await opportunityOf(change, body.id)
      const moved = await OPPORTUNITIES.edited(change, body.id, StageMove, body, READINGS)
      // Moving the stage alone would leave the win rate and winning day of the former one.
      await OPPORTUNITIES.put(change, { ...moved, ...atStage(moved.stage, before) })
      await audit(change, '推进商机', `${moved.title} → ${CRM_STAGES[moved.stage].name}`)
    },
  },

  'POST /crm/opp/del': deleting(OPPORTUNITIES, { right: EDIT, what: '商机', describe: ({ title }) => title }),

  'GET /crm/funnel': { right: READ, run: async (reading) => funnelOf(await OPPORTUNITIES.shown(reading)) },
}

const READINGS = { stage: (stage: Stage) => CRM_STAGES[stage].name, customer_id: () => undefined }

/**
 * A missing lead and one hidden from the caller get the same answer.
 */
const leadOf = async (reading: Acting, id: number) =>
  (await LEADS.seen(reading, id)) ?? refuse('线索不存在，或无查看权限')

const opportunityOf = async (reading: Acting, id: number) =>
  (await OPPORTUNITIES.seen(reading, id)) ?? refuse('商机不存在，或无查看权限')

/** What follows from a stage. An opportunity that stays won keeps the day on which it was. */
function atStage(stage: Stage, before?: Opportunity) {
  // Won on Monday and saved again as won on Thursday, it keeps Monday. Moved back to another
  // stage, it loses the day, and winning it again sets a new one. The test is `||` because an
  // opportunity not yet won holds an empty text, which `??` would keep.
  return {
    stage,
    win_rate: CRM_STAGES[stage].rate,
    won_on: stage === 'win' ? before?.won_on || dayText() : '',
  }
}

/** A new tie needs a customer that the caller sees. */
async function customerName(change: Acting, id: number, before?: Opportunity) {
  // An unchanged tie needs no second look at the customer: `opportunityOf` has already applied the
  // rule of sight.
  if (before?.customer_id === id) return before.customer_name
  // The number 0 stands for no customer and gets an empty name.
  return id ? (await seenCustomer(change, id)).name : ''
}
