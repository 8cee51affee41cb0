/** The fields of a template as a form. The new-document form and the free designer both fill in through it. */
import type { Reply } from '../../../../api/contract'
import type { NewDocument } from '../../../../api/approval/documents/filing'
import type { Field } from '../../../../api/approval/model'
import { choicesOf, isChoice } from '../../../../api/approval/templates'
import { dataAddress } from '../../../kit/files'
import { form } from '../../../kit/form'
import { apiPost, settled } from '../../../shell/requests/rest'
import { valueText, formFieldOf } from './controls/controls'
import type { Entry } from './controls/entry'

export type Filled = Required<Pick<NewDocument, 'vals' | 'means' | 'coords' | 'files'>>

/** What was entered, by label, with the type of its field and without files. */
export type FormDraft = Record<string, Entry & { t: Field['t'] }>

/** Make it once when the screen opens; it keeps what was entered however often the screen is drawn. */
export function templateForm(fields: readonly Field[]) {
  const writeAmounts = (text: string) => fields.forEach(({ t }, at) => t === '金额' && set(at, { text }))
  const amounts = fields.filter(({ t }) => t === '金额').map(({ l }) => l)
  const inputs = form(
    Object.fromEntries(fields.map((each, at) => [`fd${at}`, formFieldOf(each, writeAmounts, amounts)])),
  )
  const set = (at: number, entry: Entry) => inputs.set({ [`fd${at}`]: entry })
  const entries = () => Object.values(inputs.draft).map((entry, at) => [fields[at]!, entry] as const)
  const values = () => Object.fromEntries(entries().map(([each, entry]) => [each.l, valueText(each, entry)]))

  return {
    view: () => inputs.fields(),
    /** The text of each field by its label, as it stands now. */
    values,
    /** Tells the first required field that is empty, or runs `act`. A second call meanwhile does nothing. */
    submit: inputs.submit,
    /** Fills the field at this position. */
    set,
    reset: inputs.reset,
    hasFiles: () => entries().some(([, { files }]) => files?.length),

    /** Uploads the chosen files, and answers the form's part of a new document. */
    async upload(): Promise<Reply<Filled>> {
      const filled: Filled = { vals: values(), means: {}, coords: {}, files: [] }
      for (const [{ l: label }, { text, who, coord, files = [] }] of entries()) {
        if (who) filled.means[label] = who
        if (coord && text.trim()) filled.coords[label] = coord
        for (const file of files) {
          const reply = await uploadOnce(file)
          if (!reply.ok) return { ...reply, msg: `附件「${file.name}」上传失败：${reply.msg}` }
          filled.files.push({ field: label, url: reply.data.url })
        }
      }
      return { ok: true, data: filled }
    },

    draft: (): FormDraft =>
      Object.fromEntries(entries().map(([{ l, t }, entry]) => [l, { ...entry, t, files: undefined }])),

    /** The template may have changed since the draft was saved. What no longer fits it is left out. */
    restore(draft: FormDraft) {
      fields.forEach((each, at) => {
        const entry = Object.hasOwn(draft, each.l) ? draft[each.l]! : undefined
        if (entry?.t === each.t && stillFits(each, entry)) set(at, entry)
      })
    },
  }
}

function stillFits(each: Field, { text, parts = [text], rows = [] }: Entry) {
  if (isChoice(each)) return parts.every((part) => choicesOf(each).includes(part))
  return rows.every((cells) => cells.length === (each.cols?.length || 3))
}

/** After a refusal or a lost connection, the next try sends only the files that haven't arrived. */
const uploaded = new WeakMap<File, Reply<{ url: string }>>()

/** The back end takes 30 MB in one request, and a file grows by a third on its way. */
const LARGEST = 21 * 1_048_576

async function uploadOnce(file: File): Promise<Reply<{ url: string }>> {
  if (uploaded.has(file)) return uploaded.get(file)!
  if (file.size > LARGEST) return { ok: false, msg: '文件超过 21MB' }
  const data = await dataAddress(file)
  if (!data) return { ok: false, msg: '读取失败' }
  const reply = await settled(apiPost('/files', { data, name: file.name.slice(-200) }))
  if (reply.ok) uploaded.set(file, reply)
  return reply
}
