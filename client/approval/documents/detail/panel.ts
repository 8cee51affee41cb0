/** The panel 审批操作, for whoever's turn it is. */
import { type Candidate, SCOPE_NAMES } from '../../../../api/approval/candidates'
import type { NewDecision } from '../../../../api/approval/documents/decisions'
import {
  type ApprovalDocument,
  type DocumentNode,
  followingOf,
  mayAddSigner,
  turnOf,
  editableAt,
} from '../../../../api/approval/documents/record'
import { paysAt } from '../../../../api/approval/claims'
import { yuan, round } from '../../../../api/money'
import {
  html,
  actionBar,
  button,
  buttons,
  decision,
  heading,
  link,
  card,
  note,
  type View,
  toast,
} from '../../../kit/page'
import { say, sheet } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { row, rows } from '../../../kit/records'
import { field, form, fieldStack } from '../../../kit/form'
import { pushNotice } from '../../../messaging/notices/notices'
import { apiPost } from '../../../shell/requests/rest'
import { here, redraw, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { corrections } from './corrections'
import { loadDocument, me, outcome, toWaiting } from './document'
import { decideLater } from './for-later'
import { addSigner, transfer } from './hand-over'
import { askPayProof, bookingOf } from './payout'
import { signaturePad } from '../../../kit/signature'
import { search } from '../../../kit/choices'
import { face } from '../../../kit/face'
import { isFound } from '../../../shell/words/demo-words'

/**
 * `all` serves mentions, transfers and added signers. `next` only narrows it, by id, for choosing
 * the following approvers.
 */
interface People {
  all: Candidate[]
  /** Who may be chosen as the next approvers. */
  next: number[]
}

/** Answers what draws the panel. `current` gives the document as it stands, and `take` a changed one back. */
export function decisionPanel(
  current: () => ApprovalDocument,
  people: People,
  take: (doc: ApprovalDocument) => void,
): () => View {
  // The document as it was when the panel was made. Its step, node and rules hold for the panel's
  // whole life, while current() is asked again where the present values matter, as for the
  // payment.
  const opened = current()
  const { no, type, rules } = opened
  const place = turnOf(opened, me())
  // It must be the user's turn when the panel is made: without a node at `place`, the next line
  // would already fail.
  const node = opened.nodes[place]!
  // Undefined where this node doesn't let its approver pick. That both hides the field and keeps
  // `next` out of the request.
  const following = node.pickNext ? followingOf(opened, place) : undefined

  const editable = editableAt(opened, node)
  const values = corrections(opened, editable)
  // The forms and the signature are made once, outside the function returned below, so what was
  // typed survives each drawing of the panel.
  const inputs = form({
    next: nextApprovers(opened, node, following, people),
    op: field.text('审批意见', {
      hint: '同意 / 不同意，请填写意见',
      max: 1000,
      required: rules.commentMode === 'required',
    }),
  })
  /** Who was chosen, since the opinion has only their names. */
  const mentioned = new Set<number>()
  const sign = signing()

  async function mention() {
    const chosen = await openMention(people.all)
    if (!chosen.length) return
    // A set, so somebody mentioned twice is sent only once.
    for (const { id } of chosen) mentioned.add(id)
    const names = chosen.map(({ name }) => name)
    inputs.set({ op: [inputs.draft.op, ...names.map((name) => `@${name}`)].filter(Boolean).join(' ') })
    await say(`已@：${names.join('、')}`)
  }

  // A rejection needs an opinion in every mode, an approval only where the template requires one.
  // An approval at a paying node goes through the proof sheet first, and send runs from there.
  async function decide(ok: boolean) {
    if (!inputs.draft.op && (!ok || rules.commentMode === 'required')) {
      await say(ok ? '请填写审批意见' : '驳回必须填写审批意见\n请说明驳回原因，便于提交人修改')
      // The message is awaited first, so the focus moves to the input after it and not underneath
      // it. The class is set on the wrapper of the opinion field below for this lookup.
      $('.appr-said input')?.focus()
    } else if (ok && paysAt(node, current().vals))
      askPayProof(current(), (proof, close) => send(true, proof, close))
    else await send(ok)
  }

  async function send(ok: boolean, proof?: NewDecision['proof'], closeProof?: () => void) {
    const { op, next } = inputs.draft
    // Read once before sending: the same picture goes into the request and, after success, to
    // offerAgain.
    const signature = sign.signature()
    // The proof sheet is closed as soon as the reply is good, before `saved` deals with it. After
    // a refusal it stays open with its entries. The comma expression hands the reply on unchanged.
    const request = apiPost('/approval/decide', {
      no,
      step: opened.step, // at which the values on the screen were read
      ok,
      op,
      mentions: [...mentioned],
      vals: values.changed(),
      next: ok && following ? next : undefined,
      sign: signature,
      proof,
    }).then((reply) => (reply.ok && closeProof?.(), reply))
    const isDone = await saved(request, {
      alert: true,
      done: outcome,
      // Runs after success. The rejection notice takes the name of its author from the last log
      // entry, so the returned document must have at least one. Both outcomes end at the list the
      // user came from.
      next(doc) {
        if (proof) {
          toast(`已打款 ${yuan(round(proof.amt))}，凭证已归档${bookingOf(doc)}`)
        }
        if (!ok)
          pushNotice(`${doc.log.at(-1)!.user} 驳回《${type}》${no}，已通知提交人 ${doc.by}`, 'reject', no)
        return toWaiting()[1]()
      },
      // When somebody else was faster, the screen shows what they did. After any other refusal, what was typed stays.
      async refused() {
        // The document is fetched again to tell the two kinds of refusal apart. If that fails, or
        // it is still the user's turn at this node, nothing is touched.
        const fresh = await here(loadDocument(no))
        if (!fresh.ok || isStillAt(node, fresh.data)) return
        closeProof?.()
        await redraw()
      },
    })
    // Only a signature that went out with a successful decision is offered for the next document.
    if (isDone && signature) sign.offerAgain(signature.picture)
  }

  const turn = {
    no,
    node,
    colleagues: people.all,
    // After a signer was added it may still be the user's turn, and the changed document is taken
    // in without losing the input. After a transfer it normally isn't, and the page is drawn anew.
    next: (doc: ApprovalDocument) => (isStillAt(node, doc) ? take(doc) : redraw()),
  }
  // Governs the mention link and the note only. The opinion field is drawn even in mode `none`,
  // because a rejection can't do without it.
  const asksOpinion = rules.commentMode !== 'none'
  return () => [
    card(
      '审批操作',
      fieldStack(
        editable.length > 0 && [heading('✎ 本节点可修改字段（审批人权限）'), values.inputs.fields()],
        following && inputs.fields('next'),
        html`<div class="appr-said">${inputs.fields('op')}</div>`,
        buttons(
          asksOpinion && link('@ 提醒某人', mention),
          node.perms?.transfer !== false && link('↗ 转交他人', () => transfer(turn)),
          mayAddSigner(node) && link('＋ 加签', () => addSigner(turn)),
          link('📌 加入待办', () => decideLater(opened)),
          note(asksOpinion ? '被@的人会收到提醒' : '通过时无需填写意见'),
        ),
        sign.view(),
      ),
      link('🗺 查看流程图', () => show('vFlowChartByType', type)),
    ),
    actionBar(
      node.kind === '处理'
        ? button('✅ 提交', () => decide(true), 'main')
        : decision(['✖ 驳回', () => decide(false)], ['✅ 通过', () => decide(true)]),
    ),
  ]
}

/** Lets the approver choose who decides at the following node. */
function nextApprovers(
  { deptId }: ApprovalDocument,
  { nextScope = 'all' }: DocumentNode,
  following: DocumentNode | undefined,
  people: People,
) {
  const chosen = following?.users.map(({ id }) => id) ?? []
  // Those already set for the following node are listed even when they aren't among people.next;
  // otherwise they would be preselected without being visible.
  const candidates = people.all.filter(({ id }) => people.next.includes(id) || chosen.includes(id))
  // True when nobody among all people belongs to the document's department, and also when the
  // document has no department. It only adds the remark to the note; the candidates are settled
  // above.
  const isOpened = nextScope === 'dept' && !people.all.some((each) => deptId && each.deptId === deptId)
  return field.many(
    `👥 指定下一级审批人${following ? `（${following.name}）` : ''}`,
    candidates.map(({ id, name, dept }) => [id, html`${name} <small>${dept}</small>`] as const),
    {
      value: chosen,
      note: `可选范围：${SCOPE_NAMES[nextScope]}${isOpened ? ' ｜ 本部门无可选人员，已放开全部' : ''}`,
    },
  )
}

/** Whether it is still the user's turn at this node, with the values that the panel was opened with. */
function isStillAt({ name, fromStep }: DocumentNode, doc: ApprovalDocument) {
  // If it is no longer the user's turn there is no node here and the answer is false. The name
  // alone isn't enough: the same node entered at another step counts as a different turn.
  const now = doc.nodes[turnOf(doc, me())]
  return now?.name === name && now.fromStep === fromStep
}

/** The signature of the last approval on this page. It is never stored, and never offered to another user. */
let LAST_SIGN: { user: number; picture: string; isReused: boolean } | undefined

/**
 * Holds the pad of one panel. `view` and `signature` read `pad` at each call, so both follow when
 * reuse puts a new one in its place.
 */
function signing() {
  const last = LAST_SIGN?.user === me() ? LAST_SIGN : undefined
  let pad = newPad()

  function newPad() {
    return signaturePad({ height: 120, ink: 2.4, start: last?.isReused ? last.picture : undefined })
  }

  function reuse(isReused: boolean) {
    // `last` is the very object in LAST_SIGN, so this choice outlives the panel and decides how
    // the next one starts.
    if (last) last.isReused = isReused
    pad = newPad()
  }

  return {
    view: () => [
      heading(`手写签名${last ? '（默认沿用上次签名）' : ''}`),
      pad.view(),
      buttons(
        link('✎ 重签', () => reuse(false)),
        last && link('↩ 使用上次签名', () => reuse(true)),
        note('直接在框内手写'),
      ),
    ],
    signature() {
      // An empty pad yields no signature at all, and the decision is sent without one.
      const picture = pad.data()
      return picture ? { picture, device: deviceKind() } : undefined
    },
    offerAgain(picture: string) {
      // The first signature is reused by default. After 重签 isReused is false and stays so, and the
      // next panel starts with an empty pad until 使用上次签名 is chosen.
      LAST_SIGN = { user: me(), picture, isReused: last?.isReused ?? true }
    },
  }
}

/**
 * Whatever names neither Android nor an iPhone or iPad in its user agent counts as a PC.
 */
function deviceKind() {
  if (/android/i.test(navigator.userAgent)) return 'Android' as const
  return /iphone|ipad/i.test(navigator.userAgent) ? ('iOS' as const) : ('PC' as const)
}

/** Answers the chosen people in the list's order; none when the sheet was only closed. */
function openMention(people: Candidate[]): Promise<Candidate[]> {
  return new Promise((done) => {
    const marked = new Set<Candidate>()
    let query = ''
    let chosen: Candidate[] = []
    const found = () => people.filter(({ name, dept }) => isFound(query, name, dept))
    const person = (each: Candidate) =>
      row({
        icon: face(undefined, each.name),
        title: each.name,
        text: [each.dept, each.pos].filter(Boolean).join(' ｜ '),
        ticked: marked.has(each),
        open() {
          if (!marked.delete(each)) marked.add(each)
        },
      })
    function searchPeople(text: string) {
      query = text
      // Marks belong to one search: confirmChoice looks through all people, so a mark kept from an
      // earlier query would count although its row is gone.
      marked.clear()
    }
    function confirmChoice() {
      // Filtering `people` rather than listing the set gives the list's order, not the order of
      // tapping.
      chosen = people.filter((each) => marked.has(each))
      return chosen.length ? box.close() : say('请选择要@的人')
    }
    const box = sheet(
      '@ 提醒谁',
      ({ close }) => [
        search(query, '搜索姓名 / 部门', searchPeople),
        rows(found(), person, '未找到人员'),
        actionBar(button('取消', close), button('确定@', confirmChoice, 'main')),
      ],
      { closed: () => done(chosen) },
    )
  })
}
