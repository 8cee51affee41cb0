/** The panel 审批操作, for whoever's turn it is. */
import { html, nothing } from 'lit-html'
import { type Candidate, SCOPE_NAMES } from '../../../../api/approval/candidates'
import type { NewDecision } from '../../../../api/approval/documents/decisions'
import {
  type ApprovalDocument,
  editableAt,
  followingOf,
  mayAddSigner,
  turnOf,
} from '../../../../api/approval/documents/record'
import { isPayout, namesOf } from '../../../../api/approval/flows'
import { choicesOf, isChoice } from '../../../../api/approval/templates'
import { round } from '../../../../api/money'
import { bareName } from '../../../../api/names'
import { toldApart } from '../../../../api/namesakes'
import { actionBar, button, decision, link } from '../../../kit/buttons'
import { askText, menu, say } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { fmt } from '../../../kit/figures'
import { field, form } from '../../../kit/form'
import { card, type View } from '../../../kit/page'
import { signaturePad } from '../../../kit/signature'
import { toast } from '../../../kit/toast'
import { pushNotice } from '../../../messaging/notices/notices'
import { inIndustryWords } from '../../../shell/mirrors'
import { apiPost } from '../../../shell/rest'
import { doNav, here, redraw, show } from '../../../shell/routing'
import { saved } from '../../../shell/saving'
import { loadDocument, me, outcome } from './document'
import { openMention } from './mentions'
import { askPayProof } from './payout'

/** The signature of the last approval on this page. It is never stored, and never offered to another user. */
let LAST_SIGN: { user: number; picture: string; isReused: boolean } | undefined

/** Answers what draws the panel. `current` gives the document as it stands, and `draw` shows a changed one. */
export function decisionPanel(
  current: () => ApprovalDocument,
  people: { all: Candidate[]; next: number[] },
  draw: (doc?: ApprovalDocument) => void,
): () => View {
  const opened = current()
  const { no, type, deptId, rules } = opened
  const place = turnOf(opened, me())
  const node = opened.nodes[place]!
  const following = node.pickNext ? followingOf(opened, place) : undefined
  const candidates = people.all.filter(
    ({ id }) => people.next.includes(id) || following?.users.some((who) => who.id === id),
  )

  const labels = editableAt(opened, node)
  const editField = (label: string, value = opened.vals[label] ?? '') => {
    const own = opened.form?.find(({ l }) => l === label)
    if (own && isChoice(own)) {
      const options = choicesOf(own)
      return own.t === '多选'
        ? field.many(label, options, {
            value: options.filter((option) => value.split('、').includes(option)),
          })
        : field.select(label, options, { value: options.includes(value) ? value : undefined })
    }
    return field.text(label, { value, hint: '可修改', lines: value.includes('\n') ? 3 : 1 })
  }
  const edits = form(Object.fromEntries(labels.map((label, at) => [`value${at}`, editField(label)])))
  const inputs = form({
    next: field.many(
      `👥 指定下一级审批人${following ? `（${following.name}）` : ''}`,
      candidates.map(({ id, name, dept }) => [id, html`${name} <small>${dept}</small>`] as const),
      { value: following?.users.map(({ id }) => id), note: scopeNote() },
    ),
    op: field.text('审批意见', {
      hint: '同意 / 不同意，请填写意见',
      max: 1000,
      required: rules.commentMode === 'required',
    }),
  })
  const last = LAST_SIGN?.user === me() ? LAST_SIGN : undefined
  let pad = newPad()

  function newPad() {
    return signaturePad({ height: 120, ink: 2.4, start: last?.isReused ? last.picture : undefined })
  }

  function reuse(isReused: boolean) {
    if (last) last.isReused = isReused
    pad = newPad()
    draw()
  }

  function scopeNote() {
    const isOpened = node.nextScope === 'dept' && !people.all.some((each) => deptId && each.deptId === deptId)
    return `可选范围：${SCOPE_NAMES[node.nextScope ?? 'all']}${isOpened ? ' ｜ 本部门无可选人员，已放开全部' : ''}`
  }

  /** Who was chosen, since the opinion tells only names. */
  const mentioned = new Set<number>()
  async function mention() {
    const chosen = await openMention(people.all)
    if (!chosen.length) return
    for (const { id } of chosen) mentioned.add(id)
    const names = chosen.map(({ name }) => name)
    inputs.set({ op: [inputs.draft.op, ...names.map((name) => `@${name}`)].filter(Boolean).join(' ') })
    await say(`已@：${names.join('、')}`)
  }

  async function handOver(
    path: '/approval/transfer' | '/approval/signer',
    question: string,
    done: (name: string) => string,
  ) {
    const name = (await askText(question))?.trim()
    if (!name) return
    const called = people.all.filter((each) => bareName(each.name) === bareName(name))
    const send = (id?: number) =>
      saved(apiPost(path, { no, name, id }), {
        alert: true,
        done: done(name),
        next: (doc) => (isAsOpened(doc) ? draw(inIndustryWords(doc)) : redraw()),
      })
    if (called.length < 2) return send(called[0]?.id)
    const names = toldApart(
      called,
      (each) => each.name,
      (each) => each.dept,
      (each) => each.pos,
    )
    return menu(
      `有 ${called.length} 位同事叫「${name}」，请选择`,
      [...names].map(([{ id }, text]) => [text, () => send(id)] as const),
    )
  }
  const transferDoc = () =>
    handOver(
      '/approval/transfer',
      `转交他人\n当前审批人：${namesOf(node.users)}\n请输入要转交的姓名：`,
      (name) => `已转交给 ${name}\n该单当前审批人已变更为 ${name}`,
    )
  const addSignDoc = () =>
    handOver(
      '/approval/signer',
      '加签\n在当前审批节点之后增加一位审批人\n请输入姓名：',
      (name) => `已加签 ${name}\n该单将在当前节点后增加 ${name} 审批`,
    )

  async function approveDoc(ok: boolean) {
    if (!inputs.draft.op && (!ok || rules.commentMode === 'required')) {
      await say(ok ? '请填写审批意见' : '驳回必须填写审批意见\n请说明驳回原因，便于提交人修改')
      $('.appr-said input')?.focus()
    } else if (ok && isPayout(node) && !node.agreed?.length)
      askPayProof(current(), (proof, close) => send(true, proof, close))
    else await send(ok)
  }

  async function send(ok: boolean, proof?: NewDecision['proof'], close?: () => void) {
    const { op, next } = inputs.draft
    const picture = pad.data()
    const changed = labels
      .map((label, at) => [label, [edits.draft[`value${at}`] ?? ''].flat().join('、')] as const)
      .filter(([label, value]) => value !== opened.vals[label])
    const sign = picture ? { picture, device: deviceKind() } : undefined
    // The step is the one at which the values on the screen were read.
    const body = {
      no,
      step: opened.step,
      ok,
      op,
      mentions: [...mentioned],
      vals: Object.fromEntries(changed),
      next: ok && following ? next : undefined,
      sign,
      proof,
    }
    const request = apiPost('/approval/decide', body).then((reply) => (reply.ok && close?.(), reply))
    const isDone = await saved(request, {
      alert: true,
      done: outcome,
      next(doc) {
        if (proof) toast(`已打款 ¥${fmt(round(proof.amt))}，凭证已归档`)
        if (!ok)
          pushNotice(`${doc.log.at(-1)!.user} 驳回《${type}》${no}，已通知提交人 ${doc.by}`, 'reject', no)
        return doNav('todo')
      },
      // When somebody else was faster, the screen shows what they did. After any other refusal, what was typed stays.
      async refused() {
        const fresh = await here(loadDocument(no))
        if (!fresh.ok || isAsOpened(fresh.data)) return
        close?.()
        await redraw()
      },
    })
    if (isDone && picture) LAST_SIGN = { user: me(), picture, isReused: last?.isReused ?? true }
  }

  /** Whether the user's turn, and the values, are still those for which this panel was made. */
  function isAsOpened(doc: ApprovalDocument) {
    const now = doc.nodes[turnOf(doc, me())]
    return now?.name === node.name && now.fromStep === node.fromStep
  }

  const asksOpinion = rules.commentMode !== 'none'
  return () => [
    card(
      '审批操作',
      html`<div class="form">
        ${labels.length ? [html`<h3 class="appr-heading">✎ 本节点可修改字段（审批人权限）</h3>`, edits.fields()] : nothing}
        ${following ? inputs.fields('next') : nothing}
        <div class="appr-said">${inputs.fields('op')}</div>
        <div class="appr-links">
          ${asksOpinion ? link('@ 提醒某人', mention) : nothing}
          ${node.perms?.transfer === false ? nothing : link('↗ 转交他人', transferDoc)}
          ${mayAddSigner(node) ? link('＋ 加签', addSignDoc) : nothing}
          <span class="note">${asksOpinion ? '被@的人会收到提醒' : '通过时无需填写意见'}</span>
        </div>
        <h3 class="appr-heading">手写签名${last ? '（默认沿用上次签名）' : ''}</h3>
        ${pad.view()}
        <div class="appr-links">
          ${link('✎ 重签', () => reuse(false))} ${last ? link('↩ 使用上次签名', () => reuse(true)) : nothing}
          <span class="note">直接在框内手写</span>
        </div>
      </div>`,
      link('🗺 查看流程图', () => show('vFlowChartByType', type)),
    ),
    actionBar(
      node.kind === '处理'
        ? button('✅ 提交', () => approveDoc(true), 'main')
        : decision(['✖ 驳回', () => approveDoc(false)], ['✅ 通过', () => approveDoc(true)]),
    ),
  ]
}

function deviceKind() {
  if (/android/i.test(navigator.userAgent)) return 'Android' as const
  return /iphone|ipad/i.test(navigator.userAgent) ? ('iOS' as const) : ('PC' as const)
}
