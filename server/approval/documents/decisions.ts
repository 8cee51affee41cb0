/** What approvers and filers do with a document. The engine decides; these endpoints store its result and tell people. */
import { claimFault } from '../../../api/approval/claims'
import { nextCandidates } from '../../../api/approval/candidates'
import {
  Batch,
  Changes,
  type DecisionsApi,
  Handover,
  NewDecision,
  Designation,
  TakeOver,
} from '../../../api/approval/documents/decisions'
import {
  act,
  type Action,
  type Decision,
  passOwnership,
  standIn,
} from '../../../api/approval/documents/engine'
import {
  type ApprovalDocument,
  awaited,
  followingOf,
  stateOf,
  turnOf,
} from '../../../api/approval/documents/record'
import { modifiableIn, modifyFault } from '../../../api/approval/documents/modifying'
import { isPayout } from '../../../api/approval/flows'
import { type Who, idsOf } from '../../../api/org/who'
import { yuan } from '../../../api/money'
import { ByNumber } from '../../../api/schemas'
import { timeText } from '../../../api/times'
import { type Endpoints, refuse, refuseFor, audit } from '../../base/endpoints'
import type { Hears } from '../../base/hears'
import type { Job } from '../../base/jobs'
import type { Acting, InCompany } from '../../base/lists'
import { sendDirect } from '../../messaging/chats'
import { notify, readNoticesOf, settleNoticesOf } from '../../messaging/notices'
import { departmentsOf } from '../../org/departments'
import { dependOnPeople } from '../../org/duties'
import { activeMembers, memberById, ownerOf, postOf } from '../../org/people'
import { theOneCalled } from '../../org/typed-names'
import { keepPictures } from '../../base/files'
import { whoOf } from './approvers'
import { keep, tellPayout } from './door'
import { fileAgain, presentNodes } from './filing'
import { checkStillUsed } from './invoices'
import { meantIn } from './names-in-fields'
import { proofOf } from './payouts'
import { findDocument, saveDocument, withHours } from './store'
import { readerOf, seenDocument, shownTo } from './who-sees'
import { mentioned } from './mentions'
import { isClaimDocument } from '../../../api/approval/templates'

export const decisions: Endpoints<Omit<DecisionsApi, 'POST /approval/pay-rest'>> = {
  'POST /approval/decide': {
    right: 'member',
    body: NewDecision,
    limit: 14_000_000,
    async run(change, { no, next = [] }) {
      const doc = await seenDocument(change, no)
      const { named, added } = await namedNext(change, doc, next)
      const decision = await decisionOf(change, doc, named)
      const after = await carryOut(change, doc, decision)
      if (named.length < new Set(next).size) refuse('所选的下一级审批人不在可选范围内')
      const { name } = change.session
      if (after.log.slice(doc.log.length).some(({ kind }) => kind === 'designation')) {
        const title = `📌 您被指定为「${doc.type}」下一级审批人`
        await notify(change, idsOf(added), title, `单号 ${no} · 指定人 ${name}`, '审批', no)
      }
      const title = `💬 ${name} 在《${doc.type}》${no} 中@了你`
      await notify(change, idsOf(decision.mentions ?? []), title, decision.op, '审批', no)
      return shownTo(await readerOf(change), after)
    },
  },

  'POST /approval/batch': {
    right: 'member',
    body: Batch,
    async run(change, body) {
      const { docs, ok } = body
      const op = body.op.trim() || refuse('驳回需填写原因')
      const counts = { done: 0, payouts: 0, skipped: 0 }
      for (const [no, seen] of new Map(docs.map(({ no, step }) => [no, step]))) {
        const doc = await findDocument(change, no)
        const node = doc?.nodes[turnOf(doc, change.session.user)]
        const decision: Decision = { do: 'decide', seen, ok, op, batch: true }
        if (doc && typeof act(doc, actorOf(change), decision, timeText()) !== 'string') {
          await carryOut(change, doc, decision)
          counts.done++
        } else counts[ok && node && isPayout(node) ? 'payouts' : 'skipped']++
      }
      return counts
    },
  },

  'GET /approval/people': {
    right: 'member',
    run: async (request) => peopleAround(request, await seenDocument(request, request.query.no ?? '')),
  },

  'POST /approval/transfer': {
    right: 'member',
    body: Handover,
    run: (change) => handOver(change, change.body, 'transfer'),
  },
  'POST /approval/signer': {
    right: 'member',
    body: Handover,
    again: true,
    run: (change) => handOver(change, change.body, 'addSigner'),
  },

  'POST /approval/take-over': {
    right: 'owner',
    body: TakeOver,
    async run(change, { no, id }) {
      const doc = await seenDocument(change, no)
      const away = awaited(doc).find((who) => who.id === id) ?? refuse('该单据已不在等待此人审批')
      if (id === change.session.user) refuse('该单据正在等待您审批')
      const after = withHours(standIn(doc, id, actorOf(change), timeText(), '暂时无法处理'))
      await saveDocument(change, after)
      await settleNoticesOf(change, '审批', no)
      const message = `单号 ${no}，由 ${change.session.name} 处理`
      await notify(change, id, `↪ 《${doc.type}》已由主管理员接手`, message, '审批', no)
      await audit(change, '接手审批', `${no} ← ${away.name}`)
      return shownTo(await readerOf(change), after)
    },
  },

  'POST /approval/withdraw': {
    right: 'member',
    body: ByNumber,
    async run(change, body) {
      const doc = await seenDocument(change, body.no)
      await carryOut(change, doc, { do: 'withdraw' })
      const { no, type, by } = doc
      const title = `↩ ${by} 撤回了《${type}》`
      await notify(change, idsOf(awaited(doc)), title, `单号 ${no} 已撤回，无需处理`, '审批', no)
      await audit(change, '撤回单据', `${type} ${no}`)
    },
  },

  'POST /approval/modify': {
    right: 'member',
    body: Changes,
    async run(change, body) {
      const old = await seenDocument(change, body.no)
      if (old.byId !== change.session.user) refuse('只能修改自己提交的单据')
      refuseFor(modifyFault(old, Date.now()))
      // The flow is drawn for these values, so they must be those that the document takes.
      const given = modifiableIn(old).map((label) => [label, body.vals[label]?.trim() ?? ''])
      const vals = changedValues(old, Object.fromEntries(given))
      const means = await meantIn(change, old.form ?? [], { vals })
      const changed = { ...old, vals: { ...old.vals, ...vals }, means: { ...old.means, ...means } }
      const nodes = await presentNodes(change, changed)
      const doc = await carryOut(change, old, { do: 'modify', vals, means, nodes })
      const { no, type, by } = doc
      const title = `✎ ${type} 内容已修改，请重新审批`
      await notify(change, idsOf(awaited(doc)), title, `单号 ${no} · 提交人 ${by}`, '审批', no)
      await audit(change, '修改单据', `${type} ${no}`)
      return doc
    },
  },

  'POST /approval/pick': {
    right: 'member',
    body: Designation,
    async run(change, { no, node, users }) {
      const { id } = await ownerOf(change)
      if (users.includes(change.session.user) && change.session.user !== id) refuse('不能选自己作为审批人')
      const to = (await activeMembers(change)).filter((each) => users.includes(each.id)).map(whoOf)
      if (to.length < new Set(users).size) refuse('所选的人已不是本企业的在职成员，请重新选择')
      const doc = await carryOut(change, await seenDocument(change, no), { do: 'pick', node, to })
      const title = `📌 您被指定为「${doc.type}」的审批人`
      await notify(change, idsOf(to), title, `单号 ${no} · 提交人 ${doc.by}`, '审批', no)
      return doc
    },
  },

  'POST /approval/resubmit': {
    right: 'member',
    body: ByNumber,
    async run(change, body) {
      const old = await seenDocument(change, body.no)
      if (old.st === '已驳回') {
        const doc = await fileAgain(change, old)
        await audit(change, '修改重提', `${doc.no} ← ${old.no}`)
        return doc
      }
      await checkStillUsed(change, old)
      const nodes = old.byId === change.session.user ? await presentNodes(change, old) : undefined
      const doc = await carryOut(change, old, { do: 'resubmit', nodes })
      const { no, type, by } = doc
      const title = `🔁 ${type} 重新提交待审批`
      await notify(change, idsOf(awaited(doc)), title, `单号 ${no} · 提交人 ${by}`, '审批', no)
      await audit(change, '重新提交单据', `${type} ${no}`)
      return doc
    },
  },
}

/** Hands the turns of people who were disabled, or whose accounts are gone, to the company's owner. */
export const standingIn: Job = {
  every: 600_000,
  async run({ sql }) {
    const absent = await sql<{ company: number; gone: number }>`
      select distinct p.company, p.user_id as gone from approval_documents d
      join approval_parts p on p.company = d.company and p.doc = d.id and p.part = 'turn'
      where d.due_at is not null and not exists (
        select 1 from members m where m.company = p.company and m.user_id = p.user_id and m.status = 1
          and m.works = 1)
      limit 200`
    for (const { company, gone } of absent) await standInFor({ sql, session: { company } }, gone)
  },
}

/** Whoever lets somebody go is told that the owner stands in, and looks for the documents at once. */
export const standInForLeaver: Hears['stayChanged'] = async (change, { userId = 0 }) => {
  if (!(await memberById(change, userId))) await standInFor(change, userId)
}

async function standInFor(change: InCompany, gone: number) {
  const owner = whoOf(await ownerOf(change))
  for (const { no } of await turnsOf(change, gone))
    await saveDocument(change, standIn((await findDocument(change, no))!, gone, owner, timeText()))
}

const turnsOf = ({ sql, session }: InCompany, user: number) => sql<{ no: string }>`
  select d.no from approval_parts p join approval_documents d on d.company = p.company and d.id = p.doc
  where p.company = ${session.company} and p.user_id = ${user} and p.part = 'turn' and d.due_at is not null
  order by d.id`

export async function carryOut(change: Acting, before: ApprovalDocument, action: Action) {
  const isTurn = ['decide', 'transfer', 'addSigner'].includes(action.do)
  if (isTurn && !(await memberById(change, change.session.user))) refuse('你已办理离职，不能再审批')
  const after = act(before, actorOf(change), action, timeText())
  if (typeof after === 'string') return refuse(after)
  await readNoticesOf(change, '审批', before.no)
  // Others were asked with the caller, or in somebody's place. Where their turn is over, so is their notice.
  const nowAwaited = new Set(idsOf(awaited(after)))
  for (const id of idsOf(awaited(before)))
    if (!nowAwaited.has(id)) await readNoticesOf(change, '审批', before.no, id)
  const doc = await keep(change, after, before.st)
  if (doc.payProof && !before.payProof) await tellPayout(change, doc, doc.payProof)
  if (doc.st === '已驳回') await tellRejection(change, doc)
  else await tellSuccess(change, doc, before)
  return doc
}

/** Who filed a document hears when it is approved, and when its money is paid. */
async function tellSuccess(change: Acting, doc: ApprovalDocument, before: ApprovalDocument) {
  const { type, byId, st, payProof } = doc
  const news = [
    stateOf(st).passed && '已通过',
    payProof && !before.payProof && `已打款 ${yuan(payProof.amt)}`,
  ].filter(Boolean)
  if (news.length && byId !== change.session.user)
    await notify(
      change,
      byId,
      `✅ ${type}${news.join('，')}`,
      `单号 ${doc.no}${timeTaken(doc)}`,
      'pass',
      doc.no,
    )
}

/** How long the last approver took, where the template wants its messages to tell. */
function timeTaken({ rules, log }: ApprovalDocument) {
  const { hours } = log.findLast(({ kind }) => kind === 'decision') ?? {}
  return rules.showDurCard && hours !== undefined ? ` · 审批耗时 ${hours}h` : ''
}

function changedValues({ vals }: ApprovalDocument, given: Record<string, string> = {}) {
  const isChanged = ([label, value]: [string, string]) => value.trim() && value.trim() !== vals[label]
  return Object.fromEntries(Object.entries(given).filter(isChanged))
}

async function tellRejection(change: Acting, doc: ApprovalDocument) {
  const { no, type, by, byId, log } = doc
  const { user, userId, op } = log.at(-1)!
  const text = `【审批驳回】${no} ${type}\n驳回人：${user}\n原因：${op || '—'}\n请修改后重新提交`
  if (userId && (await memberById(change, byId))) await sendDirect(change, byId, text)
  await notify(
    change,
    byId,
    `${user} 驳回《${type}》${no}`,
    `原因：${op || '—'}${timeTaken(doc)}`,
    'reject',
    no,
  )
  await audit(change, '驳回并通知提交人', `${no} → ${by}`)
}

async function handOver(change: Acting, { no, name, id }: Handover, how: 'transfer' | 'addSigner') {
  const doc = await seenDocument(change, no)
  const owner = await ownerOf(change)
  const to =
    (id ? await memberById(change, id) : theOneCalled(await activeMembers(change), name.trim())) ??
    refuse(`没有找到可以审批的同事「${name.trim()}」\n请填写有账号的在职同事的完整姓名`)
  if (to.id === doc.byId && to.id !== owner.id)
    refuse(how === 'transfer' ? '不能转交给提交人本人' : '不能加签给提交人本人')
  return shownTo(await readerOf(change), await carryOut(change, doc, { do: how, to: whoOf(to) }))
}

/** The people whom the approver names for the following node, and those of them who didn't stand there yet. */
async function namedNext(change: Acting, doc: ApprovalDocument, chosen: number[]) {
  const { all, next: allowed } = await peopleAround(change, doc)
  const standing = idsOf(followingOf(doc, Math.max(0, turnOf(doc, change.session.user)))?.users ?? [])
  // Who stands there already may stay, whatever the scope.
  const named = all.filter(({ id }) => chosen.includes(id) && (allowed.includes(id) || standing.includes(id)))
  return { named, added: named.filter(({ id }) => !standing.includes(id)) }
}

/** What the approver has decided, with its pictures kept. */
async function decisionOf(
  change: Acting & { body: NewDecision },
  doc: ApprovalDocument,
  next: Who[],
): Promise<Decision> {
  const { step: seen, ok, op, mentions, sign, proof } = change.body
  const vals = changedValues(doc, change.body.vals)
  const fault = isClaimDocument(doc) && claimFault({ ...doc.vals, ...vals })
  if (fault && ok && Object.keys(vals).length) refuse(fault)
  return {
    do: 'decide',
    seen,
    ok,
    op: op.trim(),
    vals,
    means: await meantIn(change, doc.form ?? [], { vals }),
    mentions: await mentioned(change, doc, op, mentions),
    next: next.map(whoOf),
    ...(sign && { sign: (await keepPictures(change, [sign.picture]))[0], signDev: sign.device }),
    ...(proof && { proof: await proofOf(change, proof) }),
  }
}

async function peopleAround(reading: Acting, doc: ApprovalDocument) {
  const all = (await activeMembers(reading)).map((each) => ({
    ...whoOf(each),
    dept: each.dept,
    deptId: each.deptId,
    pos: postOf(each),
  }))
  const node = doc.nodes[turnOf(doc, reading.session.user)]
  if (!node?.pickNext) return { all, next: [] }
  const chart = await departmentsOf(reading.sql, reading.session.company)
  const next = idsOf(nextCandidates(all, node, doc.deptId ?? 0, chart))
  const { id: owner } = await ownerOf(reading)
  // Nobody but the owner decides on their own document because a colleague names them.
  return { all, next: next.filter((id) => id !== doc.byId || id === owner) }
}

const actorOf = ({ session }: Acting): Who => ({ id: session.user, name: session.name })

/** Whoever is asked still decides on what a leaver has filed: the company may owe them that money. */
export const ownDocumentDuty = dependOnPeople('本人待批的申请', {
  find: ({ sql, session }, { userId = 0 }) => sql<{ no: string; type: string }>`
    select no, type from approval_documents
    where company = ${session.company} and by_id = ${userId} and due_at is not null order by id`,
  name: ({ no, type }) => `${type} ${no}`,
})

export const decisionDuty = dependOnPeople('待审批单据', {
  find: (reading, { userId = 0 }) => turnsOf(reading, userId),
  name: ({ no }) => no,
  async passOwned(change, next, former) {
    const open = await change.sql<{ no: string }>`
      select no from approval_documents where company = ${change.session.company} and due_at is not null order by id`
    for (const { no } of open) {
      const doc = (await findDocument(change, no))!
      if (doc.nodes.some(({ standIns }) => standIns?.includes(former.id)))
        await saveDocument(change, passOwnership(doc, former.id, whoOf(next), timeText()))
    }
  },
})
