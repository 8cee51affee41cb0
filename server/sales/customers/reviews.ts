/** Contract reviews. Anyone may file one; a case is seen by those who take part in it and those who have all contracts. */
import { SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { mayDecideOn, mayUse, type Caller } from '../../base/caller'
import { RUNS_COMPANY } from '../../../api/rights'
import { groupBy } from '../../../api/groups'
import { checkContract, LEAST_LENGTH, TOO_SHORT } from '../../../api/sales/customers/contract-check'
import {
  Confirmation,
  Decision,
  FlowFields,
  NewVersion,
  type Review,
  type ReviewFlow,
  type ReviewsApi,
  type ReviewVersion,
} from '../../../api/sales/customers/reviews'
import { REVIEW_STATES } from '../../../api/sales/customers/states'
import { Editing } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { monthly, nextCount } from '../../base/numbers'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, notifyThoseWho, settleNoticesOf } from '../../messaging/notices'
import { activeMembers, memberById, ownerOf, turnsOf } from '../../org/people'
import { countSpace } from '../../base/space'
import { type Access, hasAllContracts } from './contracts'

/** `waits_for` is the approver whose turn it is, 0 for the administrators, and null while the review waits for nobody. */
export const reviewsTables = [
  `create table contract_reviews (
    company bigint not null, id bigint not null, case_key text not null, waits_for bigint, data text not null,
    wording text not null, primary key (company, id));
  create index contract_reviews_by_case on contract_reviews (company, case_key, id);
  create index contract_reviews_waiting on contract_reviews (company, waits_for) where waits_for is not null`,
]

const FLOW = list('reviewFlow', { key: 'key', read: RUNS_COMPANY })

/** An administrator who sees the contracts may decide at any node. */
const STANDING_IN = { ...SEES_ALL_PARTIES, role: 'admin' } as const

const NO_FLOW: ReviewFlow = {
  legal_enabled: 0,
  legal_user_id: 0,
  legal_user_name: '',
  leader_levels: 0,
  leader_users: [],
}

export const reviews: Endpoints<ReviewsApi> = {
  'GET /ctrreview/list': {
    right: 'member',
    async run({ sql, session }) {
      const rows =
        await sql<Row>`select data from contract_reviews where company = ${session.company} order by id desc`
      const cases = [...groupBy(rows.map(reviewOf), ({ case_key }) => case_key).values()]
      const list = cases
        .filter((versions) => hasCase(session, versions, 'view'))
        .map((versions) => {
          const { items: _items, advice: _advice, steps: _steps, ...newest } = versions[0]!
          return { ...newest, rounds: versions.length }
        })
      return { list }
    },
  },

  'GET /ctrreview/case': {
    right: 'member',
    async run(reading, { key }) {
      const versions = key ? await caseOf(reading, key, 'view') : []
      const newest = versions.at(-1)
      return {
        versions: versions.map(briefly),
        text: newest ? await wordingOf(reading, newest.id) : '',
        has_flow: nodesOf(await flowOf(reading)).length > 0,
      }
    },
  },

  'GET /ctrreview/get': {
    right: 'member',
    async run(reading, { id }) {
      const { review, versions } = await versionOf(reading, Number(id ?? 0), 'view')
      const { draft, returned } = REVIEW_STATES[review.status]
      const isNewest = review.id === versions.at(-1)!.id
      return {
        ...review,
        text: await wordingOf(reading, review.id),
        versions: versions.map(briefly),
        may_act: mayDecide(reading.session, review) && mayDecideOn(reading.session, review.submitter_id),
        may_continue: Boolean(draft || returned) && isNewest && hasCase(reading.session, versions, 'edit'),
      }
    },
  },

  'GET /ctrreview/flow': {
    right: RUNS_COMPANY,
    run: async (reading) => ({
      flow: await flowOf(reading),
      members: (await activeMembers(reading)).map(({ id, name, dept }) => ({ id, name, dept })),
    }),
  },

  'POST /ctrreview/flow': {
    right: RUNS_COMPANY,
    body: Editing({}, FlowFields),
    async run(change, body) {
      const names = new Map((await activeMembers(change)).map(({ id, name }) => [id, name]))
      const approver = (id: number) => ({ id, name: names.get(id) ?? refuse('审批人不是本企业的在职成员') })
      const { flow } = edited(FlowFields, { flow: choiceOf(await flowOf(change)) }, body)
      const { legal_enabled, legal_user_id, leader_levels } = flow
      const leader_users = Array.from({ length: leader_levels }, (_, level) =>
        approver(flow.leader_users[level]?.id || refuse('请为每一级指定审批人')),
      )
      const legal = legal_enabled && legal_user_id ? approver(legal_user_id) : { id: 0, name: '' }
      await FLOW.put(change, {
        key: 'flow',
        legal_enabled,
        legal_user_id: legal.id,
        legal_user_name: legal.name,
        leader_levels,
        leader_users,
      })
      await audit(
        change,
        '配置合同审核流程',
        `法务${legal_enabled ? '开启' : '关闭'}，领导 ${leader_levels} 级`,
      )
    },
  },

  'POST /ctrreview/save': {
    right: 'member',
    body: NewVersion,
    // Handing it in keeps the text once more.
    again: false,
    async run(change, body) {
      const { sql, session } = change
      const text = body.text.trim()
      if (text.length < LEAST_LENGTH) refuse(TOO_SHORT)
      const before = body.case_key ? await caseOf(change, body.case_key, 'edit') : []
      if (before.some(({ status }) => REVIEW_STATES[status].waits))
        refuse('该合同正在审核，审核期间不可再修改')
      const { score, items, advice } = checkContract(text)
      const review: Review = {
        id: await nextCount(change, 'contract reviews'),
        case_key: body.case_key || monthly('SC')(await nextCount(change, 'contract review cases')),
        // A pasted contract is called by its first line.
        name: before[0]?.name ?? (body.name.trim() || text.split('\n')[0]!.trim().slice(0, 40)),
        version: before.length + 1,
        created_at: timeText(),
        submitter: session.name,
        submitter_id: session.user,
        score,
        status: '草稿',
        text_len: text.length,
        items,
        advice: advice.filter(({ t }) => body.advice.some((adopted) => adopted.t === t)),
        flow: [],
        cur_step: 0,
        steps: [],
      }
      const { id, case_key, name, version } = review
      await countSpace(sql, session.company, Buffer.byteLength(text))
      await sql`insert into contract_reviews (company, id, case_key, data, wording)
        values (${session.company}, ${id}, ${case_key}, ${JSON.stringify(review)}, ${text})`
      return { id, case_key, name, version }
    },
  },

  'POST /ctrreview/confirm': {
    right: 'member',
    body: Confirmation,
    async run(change, { id, note }) {
      const { review, versions } = await versionOf(change, id, 'edit')
      if (!REVIEW_STATES[review.status].draft) refuse(`该轮审查状态为「${review.status}」，不能再提交`)
      if (review.version < versions.length) refuse('该合同已有更新的一轮，请提交最新的一轮')
      const flow = nodesOf(await flowOf(change))
      await moveOn(change, { ...review, flow, status: flow.length ? '待审核' : '已完成' })
      await audit(change, '提交合同审查', `${titleOf(review)} ${note}`)
      return { steps: flow.length }
    },
  },

  'POST /ctrreview/step': {
    right: 'member',
    body: Decision,
    async passes(change, { id, action }) {
      return action === 'pass' ? (await versionOf(change, id, 'view')).review.submitter_id : undefined
    },
    async run(change, body) {
      const { session } = change
      const { review } = await versionOf(change, body.id, 'view')
      const { status, cur_step: step, flow } = review
      if (!REVIEW_STATES[status].waits) refuse(`该审查状态为「${status}」，无需审核`)
      if ((body.step ?? step) !== step) refuse('这个节点已经审核过了，请刷新后再看')
      if (!mayDecide(session, review)) refuse('你不是当前节点的审批人')
      const decision = {
        act: body.action,
        step,
        by: session.name,
        at: timeText(),
        opinion: body.opinion.trim(),
      }
      const decided = { ...review, steps: [...review.steps, decision] }
      if (body.action === 'reject') decided.status = '已退回'
      else if (step + 1 === flow.length) decided.status = '已完成'
      else decided.cur_step++
      await moveOn(change, decided)
      await audit(change, body.action === 'pass' ? '通过合同审查' : '退回合同审查', titleOf(review))
    },
  },
}

export const waitingReviews: Waiting<'review'> = {
  type: 'review',
  icon: '🔍',
  name: '合同审核',
  title: '合同审查轮到你给出意见',
  sub: '有合同待你审核',
  right: 'member',
  async find(reading, most) {
    const { sql, session } = reading
    const waiting = await sql<Row & { waits_for: number }>`select data, waits_for from contract_reviews
      where company = ${session.company} and waits_for is not null order by id`
    const turns = await turnsOf(reading, waiting, ({ waits_for }) => waits_for, STANDING_IN)
    const own = turns.map(reviewOf).filter(({ submitter_id }) => mayDecideOn(session, submitter_id))
    return firstOf(own, most, (review) => {
      return { id: review.id, title: titleOf(review), by: review.submitter }
    })
  },
}

interface Row {
  data: string
}
const reviewOf = ({ data }: Row): Review => JSON.parse(data)
const briefly = ({ id, version, created_at, score, status }: Review): ReviewVersion => {
  return { id, version, created_at, score, status }
}
const titleOf = ({ name, case_key }: Review) => `${name}（${case_key}）`

/** Approvers read a case; only who has filed a version of it goes on with it. */
function hasCase(caller: Caller, versions: Review[], access: Access) {
  const takesPart = ({ submitter_id, flow }: Review) =>
    submitter_id === caller.user || (access === 'view' && flow.some(({ uid }) => uid === caller.user))
  return hasAllContracts(caller, access) || versions.some(takesPart)
}

/** The case's versions, oldest first. */
async function caseOf({ sql, session }: Acting, key: string, access: Access) {
  const rows = await sql<Row>`
    select data from contract_reviews where company = ${session.company} and case_key = ${key} order by id`
  const versions = rows.map(reviewOf)
  return versions.length && hasCase(session, versions, access) ? versions : refuse('审查单不存在，或没有权限')
}

async function wordingOf({ sql, session }: InCompany, id: number) {
  const [row] = await sql<{ wording: string }>`
    select wording from contract_reviews where company = ${session.company} and id = ${id}`
  return row!.wording
}

async function versionOf(reading: Acting, id: number, access: Access) {
  const [row] = await reading.sql<{ case_key: string }>`
    select case_key from contract_reviews where company = ${reading.session.company} and id = ${id}`
  const versions = await caseOf(reading, row?.case_key ?? '', access)
  return { review: versions.find((each) => each.id === id)!, versions }
}

/** An administrator may stand in at any node, and is the only one at a node without an approver. */
function mayDecide(caller: Caller, { status, flow, cur_step }: Review) {
  const standsIn = mayUse(caller, STANDING_IN)
  return Boolean(REVIEW_STATES[status].waits) && (standsIn || flow[cur_step]!.uid === caller.user)
}

/** What the form sets of a flow. */
function choiceOf({ legal_enabled, legal_user_id, leader_levels, leader_users }: ReviewFlow) {
  return { legal_enabled, legal_user_id, leader_levels, leader_users: leader_users.map(({ id }) => ({ id })) }
}

/** The company's flow, with the names that its approvers have today. The administrators stand in for who has left. */
async function flowOf(reading: InCompany): Promise<ReviewFlow> {
  const flow = (await FLOW.get(reading, 'flow')) ?? NO_FLOW
  const names = new Map((await activeMembers(reading)).map(({ id, name }) => [id, name]))
  const approver = (id: number) => ({ id: names.has(id) ? id : 0, name: names.get(id) ?? '管理员' })
  const { id: legal_user_id, name: legal_user_name } = approver(flow.legal_user_id)
  const leader_users = flow.leader_users.map(({ id }) => approver(id))
  return { ...flow, legal_user_id, legal_user_name, leader_users }
}

function nodesOf({
  legal_enabled,
  legal_user_id,
  legal_user_name,
  leader_users,
}: ReviewFlow): Review['flow'] {
  return [
    ...(legal_enabled ? [{ title: '法务审核', name: legal_user_name, uid: legal_user_id }] : []),
    ...leader_users.map(({ id, name }, at) => ({ title: `第 ${at + 1} 级领导审核`, name, uid: id })),
  ]
}

/** Stores the review's new state, and tells whose turn it is or, at the end, who filed it. */
async function moveOn(change: InCompany, review: Review) {
  await settleNoticesOf(change, '合同', review.id)
  const node = REVIEW_STATES[review.status].waits ? review.flow[review.cur_step] : undefined
  // The turn of an approver who has left the company, or has submitted the contract, falls to the administrators.
  const isOwn = node?.uid === review.submitter_id && node.uid !== (await ownerOf(change)).id
  const turn = node ? (!isOwn && (await memberById(change, node.uid))?.id) || 0 : null
  await change.sql`update contract_reviews set data = ${JSON.stringify(review)}, waits_for = ${turn}
    where company = ${change.session.company} and id = ${review.id}`
  const decision = review.steps.at(-1)
  if (node) {
    const notice = ['🔍 合同待审核', `${titleOf(review)} · ${node.title}`, '合同', review.id] as const
    await (turn ? notify(change, turn, ...notice) : notifyThoseWho(change, STANDING_IN, ...notice))
  } else if (decision) {
    const title = decision.act === 'pass' ? '✅ 合同审查已通过' : '❌ 合同审查被退回'
    await notify(
      change,
      review.submitter_id,
      title,
      `${titleOf(review)} ${decision.opinion}`.trim(),
      '合同',
      review.id,
    )
  }
}
