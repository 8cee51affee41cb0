/** The records of other subsystems that a form chooses from: customers, suppliers and sales orders. */
import { html, nothing } from 'lit-html'
import { DEMO_CUSTOMERS, DEMO_SUPPLIERS } from '../../../../api/demo'
import { search } from '../../../kit/choices'
import { type Layer, sheet } from '../../../kit/dialogs'
import { tag } from '../../../kit/figures'
import { loading } from '../../../kit/page'
import { row, rows } from '../../../kit/rows'
import { _indWalk } from '../../../shell/industry-words'
import { isDemoCo } from '../../../shell/storage/lists'
import type { Entry } from './entry'
import './pickers.css'

export type ArchiveKind = '客户' | '供应商'

export interface ArchiveRecord {
  name: string
  contact?: string
  tel?: string
  tag?: string
  addr?: string
  /** The terms of payment. */
  term?: string
}

/** The one place where the picker gets its records. Until the archive is built, only the demonstration has any. */
async function archiveRecords(kind: ArchiveKind): Promise<readonly ArchiveRecord[]> {
  const names = isDemoCo() ? { 客户: DEMO_CUSTOMERS, 供应商: DEMO_SUPPLIERS }[kind] : []
  return _indWalk(names.map((name) => ({ name })))
}

/** The one place where an order field gets its choices, each as "number · customer". Sales orders aren't built yet. */
export function orderChoices(): string[] {
  return []
}

/** What the field holds once a record is chosen; undefined when the dialog was only closed. */
export function pickEntity(kind: ArchiveKind) {
  return new Promise<Entry | undefined>((done) => {
    let records: readonly ArchiveRecord[] | undefined
    let chosen: Entry | undefined
    let query = ''
    const matches = ({ name, contact, tel, tag, addr }: ArchiveRecord) =>
      [name, contact, tel, tag, addr].join('').toLowerCase().includes(query.toLowerCase())
    const draw = (each: ArchiveRecord) =>
      row({
        title: each.name,
        mark: each.tag ? tag(each.tag, 'blue') : nothing,
        text: [`👤 ${each.contact || '—'} ｜ 📞 ${each.tel || '—'}`, `📍 ${each.addr || '—'}`],
        open() {
          chosen = entryOf(each)
          box.close()
        },
      })
    const box: Layer = sheet(
      `选择${kind}`,
      (self) => [
        search(query, '搜索名称 / 联系人 / 电话 / 地址', (text) => ((query = text), self.redraw())),
        html`<div class="picker-list">
          ${records ? rows(records.filter(matches), draw, '没有匹配的档案') : loading()}
        </div>`,
      ],
      { id: 'archivePicker', as: 'box', closed: () => done(chosen) },
    )
    void archiveRecords(kind).then((loaded) => ((records = loaded), box.redraw()))
  })
}

export function entryOf({ name, contact = '', tel = '', addr, term }: ArchiveRecord): Entry {
  return {
    text: contact || tel ? `${name}（${contact} ${tel}）` : name,
    about: `✅ 已关联：${[name, addr, term].filter(Boolean).join(' ｜ ')}`,
  }
}
