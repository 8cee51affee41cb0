/** The form of one template: filling it in, keeping a draft, and filing it. */
import { yuan } from '../../../../api/money'
import { claimAmount, isOverLimit, claimTip } from '../../../../api/approval/claims'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import { flowOf } from '../../../../api/approval/flows'
import type { Template } from '../../../../api/approval/model'
import { isClaim } from '../../../../api/approval/templates'
import { html, actionBar, button, link, callout, panel, empty, facts, toast } from '../../../kit/page'
import { nowHM, today } from '../../../kit/dates'
import { say } from '../../../kit/dialogs'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { backTo, drawPage, here, redraw, show } from '../../../shell/routing/routing'
import { state } from '../../../shell/session/user'
import { device, personalKey } from '../../../shell/storage/device'
import { FLOWS, TEMPLATES, templatesInOrder } from '../../forms/records'
import { type ArchiveRecord, entryOf, loadOrdersFor } from './controls/archives'
import { claimBlocks, type ClaimDraft } from './claim'
import { chainText, flowPreview } from './flow-preview'
import { formOrHistory, headTools } from './head'
import { myPlace } from './controls/pickers'
import { type FormDraft, templateForm } from './template-form'
import { section } from '../../../kit/form'

/**
 * `at` is the time of saving in milliseconds. `claim` is there only for a claim template, and
 * chosen files are left out of `fields`.
 */
interface Draft {
  at: number
  fields: FormDraft
  claim?: ClaimDraft
}

/** Opens the first template when none is named. `party` is chosen in its first customer or supplier field. */
export async function vNewDocForm(id?: string, party?: ArchiveRecord) {
  // openForm reads the flows without waiting, so both lists must have arrived before it is called.
  await ready([TEMPLATES, FLOWS])
  // Without an id and with no templates at all, this is undefined, just as for an unknown id. Both
  // cases end at the page that says the template doesn't exist.
  const template = id === undefined ? templatesInOrder()[0] : TEMPLATES.by('id').get(id)
  await here(loadOrdersFor(template?.fields ?? []))
  // Only a claim needs the expense choices. If the answer brings no data, the form still opens,
  // with an empty list of items.
  const choices = template && isClaim(template) ? await here(settled(apiGet('/expense/choices'))) : undefined
  if (template) openForm(template, choices?.data?.items ?? [], party)
  else drawPage({ back: backTo('返回', 'vNewDoc'), title: '发起审批' }, empty('模板不存在或已删除'))
}

/**
 * Sets up the entries, the claim and the flow preview once, then hands drawPage a function that
 * reads them. Creating them inside that function would lose what was typed at each redraw.
 */
function openForm(template: Template, items: string[], party?: ArchiveRecord) {
  const draftKey = personalKey(`draft_${template.id}`)
  const restored = device.read<Draft | undefined>(draftKey, undefined)
  let savedAt = restored?.at
  const entries = templateForm(template.fields)
  // The amount is passed as a function, so the claim blocks can read what stands in the form at
  // that moment and not what stood there when it opened.
  const claim = isClaim(template) ? claimBlocks(items, () => claimAmount(entries.values())) : undefined
  const claimed = claim && (() => ({ ...entries.values(), ...claim.values() }))
  const flow = flowPreview(flowOf(FLOWS, template.name), claimed)

  if (restored) entries.restore(restored.fields)
  if (restored?.claim) claim?.restore(restored.claim)
  // This comes after the draft is restored, so the party that the caller named replaces the one in
  // the draft. A template with neither field type gives -1, and the party is ignored.
  const partyField = template.fields.findIndex(({ t }) => t === '客户' || t === '供应商')
  if (party && partyField >= 0) entries.set(partyField, entryOf(party))
  const asText = () =>
    [template.name, ...Object.entries(entries.values()).map((pair) => pair.join('：'))].join('\n')
  drawPage(() => [
    {
      back: backTo('返回', 'vNewDoc'),
      title: template.name,
      sub: savedAt && `${nowHM(new Date(savedAt))} 已保存`,
      tools: headTools(asText),
    },
    formOrHistory('form', template.id),
    restored && callout(html`已恢复${today(new Date(restored.at))} 的草稿 ${link('删除草稿', dropDraft)}`),
    panel(facts(['申请人', state.user], ['提交日期', today()])),
    section('', entries.view(), facts(['所在部门', myPlace().dept])),
    claim?.view(),
    flow.view(),
    actionBar(
      button('💾 存草稿', saveDraft),
      button('提交', () => entries.submit(submitDoc), 'main', '提交中…'),
    ),
  ])

  function saveDraft() {
    const draft: Draft = { at: Date.now(), fields: entries.draft(), claim: claim?.draft() }
    // The subtitle's time changes only after this check, so a failed write still shows the last
    // draft that was kept.
    if (device.write(draftKey, draft) !== 'kept') return toast('草稿未能保存：设备存储空间不足', false)
    savedAt = draft.at
    const leftOut = entries.hasFiles() || claim?.hasPhotos() ? '，附件和照片需重新选择' : ''
    toast(`草稿已保存（${nowHM()}）${leftOut}`)
  }

  function dropDraft() {
    device.remove(draftKey)
    return redraw()
  }

  // Runs through entries.submit, so the required fields are already filled. A claim that isn't
  // complete stops here, while a template without a claim goes on with an empty object, which adds
  // nothing to the request.
  async function submitDoc() {
    const claimed = claim ? claim.complete() : {}
    if (!claimed) return
    const vals = entries.values()
    const proof = template.fields.find(({ t }) => t === '附件')
    // An over-limit claim needs some text in its first 附件 field. The check comes before `file()`
    // is called, so nothing is uploaded for a claim that is refused here.
    if (claim && isOverLimit(vals) && !(proof && vals[proof.l]))
      return say(`超限额报销必须上传发票/凭证\n${claimTip(vals)}\n\n请在「发票/凭证」处选择文件后再提交`)

    // The files go first, because the document carries their addresses. A failed upload is
    // returned in place of the document's reply, so `saved` receives one kind of answer for both
    // requests.
    const file = async () => {
      const filled = await entries.upload()
      if (!filled.ok) return filled
      return apiPost('/approval/docs', {
        template: template.id,
        ...filled.data,
        ...claimed,
        picks: flow.picks(),
      })
    }
    await saved(file(), {
      alert: true,
      // The draft is deleted only here, with the filed document at hand, so that an attempt that
      // fails leaves it on the device.
      done(doc) {
        device.remove(draftKey)
        return filedText(doc, !!claim)
      },
      next: () => show('vNewDoc'),
    })
  }
}

/**
 * An empty approval chain reads 直接归档. The warning about missing invoices takes precedence over the
 * claim's tip, so a claim with `noInv` set shows the warning alone.
 */
function filedText(doc: ApprovalDocument, isClaimed: boolean) {
  const { no, type, vals, noInv } = doc
  const lines = ['单据已提交', `单号：${no}`, `类型：${type}`, `审批链：${chainText(doc) || '直接归档'}`]
  if (noInv)
    lines.push(
      '',
      `⚠ 无票报销 ${yuan(Number(vals['无票金额']))}（${vals['无票原因']}）`,
      '需总经理特批通过后方可报销',
    )
  else if (isClaimed) lines.push('', claimTip(vals))
  return lines.join('\n')
}
