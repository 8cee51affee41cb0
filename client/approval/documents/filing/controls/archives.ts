/** The records of other subsystems that a form chooses from: customers, suppliers and sales orders. */
import type { Field } from '../../../../../api/approval/model'
import type { Reply } from '../../../../../api/contract'
import type { Listed } from '../../../../../api/sales/customers/archive'
import { html, link, empty, failed, loading, note } from '../../../../kit/page'
import { search } from '../../../../kit/choices'
import { type Layer, sheet } from '../../../../kit/dialogs'
import { tag, row, rows } from '../../../../kit/records'
import { loadDirectory } from '../../../../sales/customers/records'
import { apiGet, settled } from '../../../../shell/requests/rest'
import { show } from '../../../../shell/routing/routing'
import type { Entry } from './entry'
import { isFound } from '../../../../shell/words/demo-words'
import './pickers.css'

/**
 * Lets a form choose a customer or supplier in a dialog, and keeps the order choices that forms
 * offer. `orderChoices` merely hands out the module's list, so `loadOrdersFor` has to finish
 * before the fields are built. In `pickEntity`, `reply` decides what the dialog shows, and the
 * promise is settled in one place, when the dialog closes.
 */
export type ArchiveKind = '客户' | '供应商'

/**
 * Only `id` and `name` are certain, hence the dashes and defaults wherever the rest is used.
 */
export type ArchiveRecord = Pick<Listed, 'id' | 'name'> & Partial<Listed>

let orders: string[] = []

export const orderChoices = () => orders

/** Loads the orders for a form that offers them. Without a network, it opens all the same. */
export async function loadOrdersFor(fields: readonly Field[]) {
  // A form without an order field leaves the earlier list alone, while a failed request replaces
  // it with an empty one.
  if (fields.some(({ t }) => t === '订单'))
    orders = (await settled(apiGet('/sales/order-choices'))).data ?? []
}

/** What the field holds once a record is chosen; undefined when the dialog was only closed. */
export function pickEntity(kind: ArchiveKind) {
  return new Promise<Entry | undefined>((done) => {
    let reply: Reply<ArchiveRecord[]> | undefined
    let chosen: Entry | undefined
    let query = ''
    const matches = ({ name, contact, tel, tag, addr }: ArchiveRecord) =>
      isFound(query, name, contact, tel, tag, addr)
    const record = (each: ArchiveRecord) =>
      row({
        title: each.label ?? each.name,
        mark: each.tag && tag(each.tag, 'blue'),
        text: [`👤 ${each.contact || '—'} ｜ 📞 ${each.tel || '—'}`, `📍 ${each.addr || '—'}`],
        open() {
          // Has to be set before the dialog closes, because `closed` answers with whatever
          // `chosen` holds then.
          chosen = entryOf(each)
          box.close()
        },
      })
    function list() {
      if (!reply) return loading()
      // An archive with no records offers the way to add one; records that merely don't match the
      // query get the plain message of `rows`.
      if (reply.ok && !reply.data.length)
        return empty(`还没有${kind}档案`, [
          note('每位同事都可以新增，之后再来选择。表单里已填的内容请先存草稿'),
          link(`去新增${kind} ›`, () => {
            // Closing first answers undefined, so the field stays as it was when the user leaves
            // for the other screen.
            box.close()
            return show('vEntityAdmin', kind === '客户' ? 'customer' : 'supplier')
          }),
        ])
      return reply.ok
        ? rows(reply.data.filter(matches), record, '没有匹配的档案')
        : failed(reply.msg || '加载失败', load)
    }
    async function load() {
      reply = await loadDirectory(kind === '客户' ? 'customer' : 'supplier')
    }
    const box: Layer = sheet(
      `选择${kind}`,
      () => [
        search(query, '搜索名称 / 联系人 / 电话 / 地址', (text) => (query = text)),
        html`<div class="picker-list">${list()}</div>`,
      ],
      { id: 'archivePicker', as: 'box', closed: () => done(chosen) },
    )
    void load()
  })
}

export function entryOf({ id, name, contact = '', tel = '', addr, term }: ArchiveRecord): Entry {
  // The record's id goes into `party`, and `id` is 0. The brackets appear if there is a contact or
  // a telephone number, and missing parts of `about` leave no stray separator.
  return {
    who: { id: 0, party: id },
    text: contact || tel ? `${name}（${contact} ${tel}）` : name,
    about: `✅ 已关联：${[name, addr, term].filter(Boolean).join(' ｜ ')}`,
  }
}
