/** One customer or supplier, with all that hangs on it. */
import { yuan } from '../../../../api/money'
import { BUILT_IN } from '../../../../api/approval/templates'
import type { PartyFile } from '../../../../api/sales/customers/archive'
import type { Customer, Party, PartyKind } from '../../../../api/sales/customers/parties'
import {
  cusDue,
  partyName,
  partyTag,
  partyPhone,
  isCustomer,
} from '../../../../api/sales/customers/party-rules'
import { customerState } from '../../../../api/sales/customers/states'
import { TEMPLATES } from '../../../approval/forms/records'
import { html, actions, button, card, facts, panel } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { face, faceHead } from '../../../kit/face'
import { kpi, kpis, tag, tags, tinted, countedRows, row, rows } from '../../../kit/records'
import { choosePicture } from '../../../kit/pictures'
import { loadLists } from '../../../shell/requests/mirrors'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, here, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { orderTag } from '../../orders/tables'
import { contractsSection } from '../contracts/contracts'
import { dialAddress, documentsSection, KIND_WORD, wan } from '../party-details'
import { foot, type From, openFile } from './context'
import { ownerFact } from './owners'
import { productsSection } from './products'
import { followsSection, visitsSection } from './visits'

/**
 * Loads one record through `openFile`, then draws its page from section builders that read the
 * same loaded file, so no section fetches for itself. Sections and buttons that lead to further
 * screens get `from` passed along, which keeps the way back intact. What differs between a
 * customer and a supplier is decided by `isCustomer` on the loaded party, while `kind` only serves
 * the back link and the edit route. The buttons at the end dial the number, open the edit form, or
 * start an approval already filled in from the party.
 */
export async function vEntityDetail(kind: PartyKind, id: string, from: From = 'appr') {
  // Without a file the function ends before `drawPage`, so no half-filled page is drawn from here.
  const file = await openFile(id, from)
  if (!file) return
  const { party } = file
  // This is either the party narrowed to a customer or `false`. The later `customer && …` entries
  // therefore come out as `false` for a supplier, and the remark also drops out when it is empty.
  const customer = isCustomer(party) && party
  drawPage(
    { back: [`返回${KIND_WORD[kind]}档案`, () => show('vEntityAdmin', kind, from)] },
    head(party),
    customer && figures(customer),
    card(
      '基本信息',
      facts(
        ownerFact(party),
        ['👤 联系人', party.contact],
        ['📞 电话', partyPhone(party)],
        ['📍 地址', party.addr],
        isCustomer(party) ? ['💳 账期', party.term] : ['🏷 类别', party.cat],
        ['🧾 税号', isCustomer(party) ? party.taxno : party.tax],
      ),
    ),
    contractsSection(file, from),
    productsSection(file, from),
    ordersSection(file),
    receiptsSection(file),
    documentsSection(file.documents),
    visitsSection(file, from),
    customer && followsSection(file),
    customer && customer.remark && card('备注', html`<p class="lines">${customer.remark}</p>`),
    actions(
      button('📞 拨打', () => call(partyPhone(party))),
      button('✏️ 编辑', () => show('entityEdit', kind, id, from)),
      button('＋ 发起审批', () => newDocumentFor(party), 'main'),
    ),
    foot(from),
  )
}

function head(party: Party) {
  const sign = isCustomer(party) ? '🏢' : '🚚'
  // A supplier has neither level nor state, so it destructures an empty object and both become ''.
  // An empty text is falsy, which keeps the tags below from being built and `customerState` from
  // being asked about a supplier.
  const { level = '', st = '' } = isCustomer(party) ? party : {}
  const picture = html`${party.avatar ? face(party.avatar, partyName(party)) : sign}<i>📷</i>`
  return panel(
    faceHead(
      picture,
      ['点击更换头像', () => choosePortrait(party.id)],
      partyName(party),
      tags(
        partyTag(party) && tag(partyTag(party), 'blue'),
        level && tag(level, 'amber'),
        st && tag(st, customerState({ st }).tone),
      ),
    ),
  )
}

/**
 * The amount due is worked out by `cusDue` and not read from a field. A credit of 0 counts like a
 * missing one and reads 不限.
 */
function figures(customer: Customer) {
  return kpis(
    kpi('累计成交', `¥${wan(customer.amt)}`),
    kpi('未回款', `¥${wan(cusDue(customer))}`, '', '', 'wn'),
    kpi('订单数', customer.cnt, '单'),
    kpi('信用额度', customer.credit ? `¥${wan(customer.credit, 0)}` : '不限'),
  )
}

function ordersSection({ orders }: PartyFile) {
  if (!orders.length) return false
  // The title counts all orders while the rows stop at the first five in the file's order: with 12
  // orders it says 12 above five rows.
  return card(
    `关联订单（${orders.length}）`,
    rows(orders.slice(0, 5), (order) => {
      // The amount is left out only when it is `undefined`; an amount of 0 is still printed. With
      // qty 500 and no amount the line reads 'prod ｜ 500', without a trailing separator.
      const { id, prod, qty, amount, del } = order
      return row({
        title: id,
        mark: orderTag(order),
        text: [
          [prod, qty, ...(amount === undefined ? [] : [yuan(amount)])].join(' ｜ '),
          `交期 ${del || '—'}`,
        ],
      })
    }),
  )
}

function receiptsSection({ receipts }: PartyFile) {
  return countedRows('回款记录', receipts, ({ amount, at, no, way, by, note }) =>
    row({
      title: tinted(yuan(amount), 'green'),
      end: at,
      text: [`${no} ｜ ${way} ｜ ${by}`, note],
    }),
  )
}

async function choosePortrait(id: string) {
  // A falsy answer from the picker ends the function here, with nothing posted.
  const data = await choosePicture({ square: 160, quality: 0.85 })
  // The success message waits for `saved` to answer truthy, so it cannot appear after a refused
  // upload.
  if (data && (await saved(apiPost('/archive/avatar', { id, data }), { alert: true })))
    await say('头像已更新')
}

async function call(phone: string) {
  // One digit anywhere is enough to dial. An empty phone, or words such as 'none', gets the
  // message instead of a dial link that leads nowhere.
  if (/\d/.test(phone)) location.href = dialAddress(phone)
  else await say('该档案未填写电话')
}

/** Opens a quote's or a purchase's approval form with the record filled in. */
async function newDocumentFor(party: Party) {
  // The same word is the template's id in `TEMPLATES` and the key of its name in `BUILT_IN`, so
  // both must keep using it.
  const wanted = isCustomer(party) ? 'quote' : 'purchase'
  // The lists have to be loaded before the lookup below. The reply is kept only because its
  // message explains a template that is not found.
  const loaded = await here(loadLists(TEMPLATES))
  // The lookup runs whatever the load answered, so a template that `TEMPLATES` already holds is
  // used even after a failed load.
  const template = TEMPLATES.by('id').get(wanted)
  if (!template) return say(loaded.msg || `未找到「${BUILT_IN[wanted]}」模板`)
  const { id, contact, addr } = party
  // Suppliers have no payment term, so the form receives '' for them.
  const term = isCustomer(party) ? party.term : ''
  await show('vNewDocForm', template.id, {
    id,
    name: partyName(party),
    contact,
    tel: partyPhone(party),
    addr,
    term,
  })
}
