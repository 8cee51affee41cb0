/** The draft as its filers will see it: the preview, and filing a first document straight from the designer. */
import { askedAhead } from '../../../../api/approval/documents/engine'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import type { FlowNode } from '../../../../api/approval/model'
import { flowOf, KIND_LABELS, namesOf, nodeOf } from '../../../../api/approval/flows'
import { html, actionBar, button, note, stack } from '../../../kit/page'
import { say, sheet } from '../../../kit/dialogs'
import { tag, timeline } from '../../../kit/records'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { drawPage, here, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { flowPreview } from '../../documents/filing/flow-preview'
import { templateForm } from '../../documents/filing/template-form'
import { captioned } from '../controls'
import { FLOWS, TEMPLATES } from '../records'
import { approverText, conditionText, laneText } from '../texts'
import { emptyDraft, FREE_DOC, isUnpublished, useDraft } from './draft'
import { MODE_LABELS } from './node-looks'
import { draftFault, loadDesigns, publish } from './publishing'
import { section } from '../../../kit/form'

/** The flow of a draft without nodes: the owner approves. Nothing without a network. */
async function defaultNodes() {
  // A failed request gives undefined and not an empty list, so that filing can stop there; the
  // preview goes on with no nodes instead.
  const owner = await settled(apiGet('/approval/owner'))
  return owner.ok ? [nodeOf('一级审批', owner.data)] : undefined
}

export async function previewFreeDoc() {
  const { name, fields } = FREE_DOC
  if (!fields.length) return say('还没有控件，先添加再预览')
  // The fetched nodes serve this preview only and aren't written to the draft.
  const nodes = FREE_DOC.nodes.length ? FREE_DOC.nodes : ((await here(defaultNodes())) ?? [])
  const entries = templateForm(fields)
  const title = html`${name || '未命名模板'}${note(`表单预览 · ${fields.length} 个控件 · ${nodes.length} 个节点`)}`
  sheet(
    title,
    (box) =>
      stack(
        entries.view(),
        captioned('审批流程', timeline(nodes.map(previewStep))),
        button('关闭预览', box.close),
      ),
    { id: 'freePreview' },
  )
}

function previewStep(node: FlowNode, at: number) {
  // Either text may be empty, and its tag or ⚡ line is then left out.
  const [lane, condition] = [laneText(node), conditionText(node)]
  const who = `${KIND_LABELS[node.kind]} · ${MODE_LABELS[node.mode]} · ${approverText(node) || '—'}`
  return {
    title: html`${at + 1}. ${node.name} ${lane && tag(lane, 'green')}`,
    text: html`<span class="lines">${who}${condition && `\n⚡ ${condition}`}</span>`,
    colour: 'blue' as const,
  }
}

export async function vFreeFill() {
  // FREE_DOC can be replaced while this page is open, so everything below holds on to the draft
  // that it started with.
  const draft = FREE_DOC
  const { fields, nodes } = draft
  const name = draft.name.trim()
  // Checks the name first, then the fields, then the rest of the draft. Any fault ends the
  // function before drawPage, so the current page stays.
  const fault = !name ? '请填写单据名称' : fields.length ? draftFault() : '请至少添加 1 个字段'
  if (fault) return void say(fault)
  const entries = templateForm(fields)
  // Made once, outside the drawPage callback, so that a redraw keeps the entries and the chosen
  // people.
  const flow = flowPreview({ nodes, readers: [], ccs: [] })

  /** The document takes the form and the flow that the user sees, so these are published first unless they already are. */
  async function templateId() {
    // The comparison below needs the loaded templates and flows; without them nothing is published
    // or filed.
    if (!(await loadDesigns())) return undefined
    const [template, serving] = [TEMPLATES.by('name').get(name), flowOf(FLOWS, name)]
    // Both revisions must match: if the draft was opened at flow revision 2 and the flow is now at
    // 3, it counts as unpublished. With neither a template nor a base, undefined equals undefined,
    // so the next line also asks for both records.
    const isPublished =
      !isUnpublished() && template?.rev === draft.base?.templateRev && serving?.rev === draft.base?.flowRev
    if (template && serving && isPublished) return template.id
    // True when a flow already serves this name but the draft wasn't opened from or published
    // under it. An empty node list is then passed on as it is, and not filled with the owner's
    // step.
    const keepsOtherFlow = serving && draft.base?.name !== name
    const drawn = nodes.length || keepsOtherFlow ? nodes : await defaultNodes()
    if (!drawn) return void (await say('网络错误\n草稿已保留'))
    draft.nodes = drawn
    return publish(drawn)
  }

  async function submitFreeDoc() {
    const template = await templateId()
    if (!template) return
    // Files are uploaded first because the document is posted with the result. A failed upload is
    // returned as the reply, so nothing is posted.
    const file = async () => {
      const filled = await entries.upload()
      if (!filled.ok) return filled
      const reply = await settled(
        apiPost('/approval/docs', { template, ...filled.data, picks: flow.picks() }),
      )
      // The draft is emptied only after the document was accepted, and only if it is still the
      // current one; a draft that has taken its place is left alone.
      if (reply.ok && FREE_DOC === draft) useDraft(emptyDraft())
      return reply
    }
    await saved(file(), { alert: true, done: filedText, next: () => show('vNewDoc') })
  }

  drawPage(() => [
    {
      back: ['返回设计', () => show('vFreeDoc')],
      title: name,
      sub: `${fields.length} 个字段 · 自由单据`,
    },
    section('', entries.view()),
    nodes.length
      ? flow.view()
      : note('提交后自动生成审批流程（一级审批·总经理），可到「审批设置」继续细化节点与传阅抄送。'),
    actionBar(button('提交单据', () => entries.submit(submitFreeDoc), 'main', '提交中…')),
  ])
}

function filedText(doc: ApprovalDocument) {
  const { no, type, limit } = doc
  // Reads like "A（王） → B（李）". If nobody is going to be asked, the list is empty and the text says
  // 直接归档.
  const chain = askedAhead(doc).map(({ name, users }) => `${name}（${namesOf(users)}）`)
  return `单据已提交\n单号：${no}\n类型：${type}\n审批链：${chain.join(' → ') || '直接归档'}\n时限：${limit}h`
}
