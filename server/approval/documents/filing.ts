/** Filing a form, and reading one document. */
import { isOverLimit, claimTip } from '../../../api/approval/claims'
import { conditionsOf } from '../../../api/approval/conditions'
import { attachmentsFault, mayFile, valuesFault } from '../../../api/approval/documents/faults'
import { type FilingApi, NewDocument } from '../../../api/approval/documents/filing'
import { invoiceVerdict, plainInvoiceNo } from '../../../api/approval/documents/invoices'
import type { ApprovalDocument, Attachment } from '../../../api/approval/documents/record'
import { flowOf, namesOf } from '../../../api/approval/flows'
import type { Field, Template } from '../../../api/approval/model'
import { EMPTY, isClaim, mayDesign, isClaimDocument } from '../../../api/approval/templates'
import { round } from '../../../api/money'
import { type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import { type Acting, isDemoCompany } from '../../base/lists'
import { ownRecord } from '../../org/employees'
import { memberById, postOf } from '../../org/people'
import { findFile, keepPictures } from '../../base/files'
import { approvalRights, FLOWS, TEMPLATES } from '../forms/lists'
import { documentNumber, fileDocument, routeOf } from './door'
import { markHandedOn, moveInvoice, useForClaim } from './invoices'
import { saveDocument } from './store'
import { readerOf, seenDocument, shownTo } from './who-sees'
import { idsOf } from '../../../api/org/who'

export const filing: Endpoints<FilingApi> = {
  'POST /approval/docs': {
    right: 'member',
    body: NewDocument,
    limit: 16_000_000,
    async run(change, body) {
      const template = await openTemplate(change, body.template)
      const { fields } = template
      const files = await filesOf(change, fields, body.files)
      const vals = Object.fromEntries(fields.map((field) => [field.l, valueOf(field, body.vals, files)]))
      refuseFor(valuesFault(fields, vals, await conditionsFor(change, template)))
      const coords = Object.entries(body.coords ?? {}).filter(
        ([label, point]) =>
          fields.some(({ l, t }) => l === label && t === '位置') && /^-?[\d.]+,-?[\d.]+$/.test(point),
      )

      const no = await documentNumber(change)
      const claim = isClaim(template) ? await claimOf(change, no, body) : undefined
      const proof = fields.find(({ t }) => t === '附件')
      if (claim && isOverLimit(vals) && !(proof && files[proof.l]))
        refuse(`超限额报销必须上传发票/凭证\n${claimTip(vals)}\n\n请在「发票/凭证」处选择文件后再提交`)
      return fileDocument(change, {
        no,
        template: template.id,
        type: template.name,
        vals: { ...vals, ...(claim && body.item && { 费用科目: body.item }), ...claim?.vals },
        means: body.means,
        coords: Object.fromEntries(coords),
        files,
        invoice: claim?.invoice,
        picks: body.picks,
      })
    },
  },

  'GET /approval/doc': {
    right: 'member',
    run: async (request) =>
      shownTo(await readerOf(request), await seenDocument(request, request.query.no ?? '')),
  },
}

async function openTemplate(reading: Acting, id: string) {
  const template = (await TEMPLATES.get(reading, id)) ?? refuse('该单据模板不存在，可能已被删除')
  if (!template.filers) return template
  const member = (await memberById(reading, reading.session.user)) ?? refuse('你已办理离职，无法进行此操作')
  const filer = {
    ...member,
    emp: (await ownRecord(reading))?.no,
    pos: postOf(member),
    designs: mayDesign(await approvalRights(reading), reading.session),
  }
  return mayFile(template, filer) ? template : refuse('你不在该单据的发起范围内')
}

async function conditionsFor(reading: Acting, { name }: Template) {
  return flowOf(await FLOWS.all(reading), name)?.nodes.flatMap(conditionsOf) ?? []
}

/** Checks a claim's invoice and enters it in the register. Answers what the claim's document gains. */
export async function claimOf(
  change: Acting,
  no: string,
  { invoice, noInvoice }: Pick<NewDocument, 'invoice' | 'noInvoice'>,
): Promise<Pick<ApprovalDocument, 'vals' | 'invoice'>> {
  if (noInvoice) {
    const memo = noInvoice.memo.trim() || refuse('请填写情况说明')
    return {
      vals: {
        无票报销: '是',
        无票原因: noInvoice.reason,
        无票金额: String(round(noInvoice.amt)),
        无票说明: memo,
      },
    }
  }
  if (!invoice) return refuse('费用报销必须上传发票照片。')
  const checked = { no: plainInvoiceNo(invoice.no), amt: round(invoice.amt), date: invoice.date }
  await useForClaim(change, { ...checked, used: no, sup: change.session.name })
  const verdict = invoiceVerdict(isDemoCompany(change))
  return {
    vals: { 发票号码: checked.no, 发票金额: String(checked.amt), 发票验真: verdict },
    invoice: { ...checked, imgs: await keepPictures(change, invoice.imgs) },
  }
}

/** Files the contents of a rejected document anew, on its flow as it is drawn now. */
export async function fileAgain(change: Acting, old: ApprovalDocument) {
  if (old.byId !== change.session.user) refuse('只能重新提交自己的单据')
  // A subsystem's record has the number of its document, so only that subsystem can make a new one.
  if (old.source) refuse('该单据请回到原业务页面重新发起')
  if (old.payProof) refuse('该单据已打款，不能重新提交')
  const { type, deptId, vals, means, coords, files, invoice, attach } = old
  const template = old.template && ((await templateOfDocument(change, old))?.id ?? old.template)
  if (template) await checkStillFits(change, template, vals)
  const no = await documentNumber(change)
  if (invoice) await moveInvoice(change, invoice.no, old.no, no)
  else if (isClaimDocument(old)) await repeatOnce(change, old, no)
  const { user, op, at } = old.log.findLast(({ ok }) => !ok)!
  return fileDocument(change, {
    no,
    template,
    type,
    deptId,
    vals,
    means,
    coords,
    files,
    invoice,
    attach,
    picks: await earlierPicks(change, old),
    resubmitOf: old.no,
    rejection: { user, op, at },
  })
}

/** The form may have gained a field by which the flow now chooses its way. */
async function checkStillFits(change: Acting, template: string, vals: ApprovalDocument['vals']) {
  const now = await openTemplate(change, template)
  const conditions = await conditionsFor(change, now)
  const deciding = now.fields.filter(
    ({ l, t }) => t === '部门' || t === '人员' || conditions.some(({ field }) => field === l),
  )
  const fault = valuesFault(deciding, vals, conditions)
  if (fault) refuse(`原单的内容已不符合现在的表单，请重新发起\n${fault}`)
}

/** No invoice tells that a claim without one was filed anew, so the old document names the one that repeats it. */
async function repeatOnce(change: Acting, old: ApprovalDocument, no: string) {
  if (old.repeatedBy) refuse(`该报销已由 ${old.repeatedBy} 重新提交，不能重复报销`)
  await saveDocument(change, { ...old, repeatedBy: no })
  await markHandedOn(change, old.no)
}

/** The present nodes of a document that enters its flow again, which may have been drawn anew since it was filed. */
export async function presentNodes(change: Acting, old: ApprovalDocument) {
  const template = await templateOfDocument(change, old)
  return (await routeOf(change, old, template, await earlierPicks(change, old))).nodes
}

/** The template of a document, also where it was deleted and made again under its name. */
async function templateOfDocument(reading: Acting, { template, type }: ApprovalDocument) {
  if (!template) return undefined
  const all = await TEMPLATES.all(reading)
  return all.find(({ id }) => id === template) ?? all.find(({ name }) => name === type)
}

/** Whom the filer chose last time, at the flow's present nodes. */
async function earlierPicks(reading: Acting, { type, nodes, byId }: ApprovalDocument) {
  return (flowOf(await FLOWS.all(reading), type)?.nodes ?? []).map(({ name }, node) => {
    const chosen = nodes.find((each) => each.atype === 'pick' && each.name === name)
    const isChosen = (id: number) => id !== byId && !chosen?.standIns?.includes(id)
    return { node, users: idsOf(chosen?.users ?? []).filter(isChosen) }
  })
}

/** A field of files names the files that were stored, whatever the device says. */
function valueOf({ l, t }: Field, vals: Record<string, string>, files: Record<string, Attachment[]>) {
  if (t === '附件' || t === '图片') return (Object.hasOwn(files, l) && namesOf(files[l]!)) || EMPTY
  return (t !== '说明文字' && Object.hasOwn(vals, l) && vals[l]!.trim()) || EMPTY
}

/**
 * Only files that the filer has uploaded can be attached. Their names and sizes are read from the store.
 * A chat's file won't do: it goes when its message is recalled.
 */
async function filesOf({ sql, session }: Acting, fields: Field[], attached: NewDocument['files'] = []) {
  const byField: [string, Attachment[]][] = []
  for (const field of fields.filter(({ t }) => ['附件', '图片', '位置'].includes(t))) {
    const files: Attachment[] = []
    for (const { url } of attached.filter((each) => each.field === field.l)) {
      const id = url.replace('/api/files/', '')
      const file = await findFile(sql, id)
      if (file?.company !== session.company || file.user_id !== session.user || file.of_chat)
        return refuse(`「${field.l}」的文件没有上传成功，请重新选择`)
      const { name, type, size } = file
      files.push({ name, type, size, url: `/api/files/${id}` })
    }
    refuseFor(field.t === '附件' && attachmentsFault(field, files))
    if (files.length) byField.push([field.l, files])
  }
  return Object.fromEntries(byField)
}
