/** The archive's list of customers or of suppliers. */
import { RUNS_COMPANY } from '../../../../api/rights'
import { SEES_ALL_PARTIES } from '../../../../api/sales/customers/duties'
import { sum } from '../../../../api/money'
import type { Party, PartyKind } from '../../../../api/sales/customers/parties'
import {
  type ArchiveTotals,
  archiveTotals,
  partyName,
  partyTag,
  partyPhone,
  isCustomer,
  isOnTeam,
} from '../../../../api/sales/customers/party-rules'
import { html, adding, link, callout } from '../../../kit/page'
import { asOptions, chips, search } from '../../../kit/choices'
import { face } from '../../../kit/face'
import { field, form } from '../../../kit/form'
import { kpi, kpis, kpisInLine, tag, row, rows } from '../../../kit/records'
import { loadBehind, restComing } from '../../../shell/requests/behind'
import { myUser, may } from '../../../shell/session/user'
import { worded } from '../../../shell/words/industry-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, chosenHere, drawPage, show } from '../../../shell/routing/routing'
import { KIND_WORD } from '../party-details'
import { partiesOf, isNamedOnPurpose, topOf } from '../records'
import { foot, type From } from './context'
import { keeperAndVisit } from './owners'
import { isFound } from '../../../shell/words/demo-words'

/** The filter outlives the screen, until the list of the other kind is opened. */
let filter = '全部'
/**
 * The kind for which the filter was chosen. It starts undefined, so the first opening sets both
 * variables.
 */
let filteredKind: PartyKind | undefined

/**
 * Draws either the top of a long list at once, with the rest loading behind it, or the whole list
 * after waiting for it. Both ways end in the same draw function, which reads `first` while it is
 * set and `records` afterwards.
 */
export async function vEntityAdmin(kind: PartyKind = 'customer', from: From = 'appr') {
  // The word 我负责的 exists for both kinds, so without this reset it would carry over from customers
  // to suppliers.
  if (kind !== filteredKind) [filter, filteredKind] = ['全部', kind]
  const records = partiesOf(kind)
  const ofCustomers = kind === 'customer'
  const other = ofCustomers ? 'supplier' : 'customer'
  const view = chosenHere({ query: '' })

  // A long list takes a while to reach a new page, so its top is drawn first.
  const top = records.length ? undefined : await topOf(kind)
  // The top is drawn early only when it is not the whole list. With 900 records and 50 in the top,
  // `first` is those 50; with 40 and 40 it stays undefined and the full list is awaited.
  let first = top && top.seen > top.first.length ? top.first : undefined
  // A manager has every record, so the list opens without a network too.
  const counting = top || may(SEES_ALL_PARTIES) ? [] : [apiGet(`/archive/totals?kind=${kind}`)]
  // With a top to show, nothing is awaited here. Otherwise the records are, together with the
  // totals if they were asked for; without that request `counted` is undefined.
  const [counted] = first ? [] : await ready([records], ...counting)
  // The order matters: the server's count comes first, then the one that came with the top, and
  // only then a count over the records held here. That last one equals the whole archive only for
  // somebody who has every record.
  const totals = counted ?? top ?? archiveTotals(records)
  // Clearing `first` switches the next drawing to the complete records and turns off the notice
  // that the rest is coming.
  if (first) loadBehind([records], () => (first = undefined))

  drawPage(() => {
    // Read anew at each drawing, because `first` is cleared once the remaining records have come.
    const held: readonly Party[] = first ?? records
    /** The records that the user may open. */
    const seen = first ? top!.seen : records.length
    // A customer, or a supplier without a category, gives an empty array that `flatMap` drops, so
    // no blank chip appears. Categories 纸张, '' and 纸张 leave the single chip 纸张.
    const cats = new Set(held.flatMap((party) => (isCustomer(party) ? [] : party.cat || [])))
    const filters = ['全部', '我负责的', ...(ofCustomers ? ['合作中', '暂停', 'A 级', 'B 级', 'C 级'] : cats)]
    // Supplier chips come from the records held, so a chosen category can disappear with its last
    // supplier. Falling back to 全部 avoids filtering by a chip that is no longer drawn.
    if (!filters.includes(filter)) filter = '全部'
    return [
      {
        back: backFrom(from),
        title: ofCustomers ? '🗂 客户档案' : '🚚 供应商档案',
        sub: `共 ${totals.all} 条`,
        tools: link(`${KIND_WORD[other]} ›`, () => show('vEntityAdmin', other, from)),
      },
      seen < totals.all &&
        callout(
          html`<span
            >🔐 当前账号仅可查看有权限的 <b>${seen}</b> / ${totals.all} 条档案（负责人或协同人可见）</span
          >`,
          'amber',
        ),
      figures(kind, totals),
      chips(asOptions(filters), filter, (key) => ([filter, view.query] = [key, ''])),
      search(view.query, '搜索名称 / 联系人 / 电话 / 地址', (text) => (view.query = text)),
      adding(`＋ 新增${KIND_WORD[kind]}`, () => addParty(kind)),
      rows(found(held, view.query), (party) => partyRow(party, kind, from), !first && '暂无档案'),
      restComing(!!first),
      foot(from),
    ]
  })
}

/** Only administrators have the approval settings. */
function backFrom(from: From) {
  // Coming from the ERP is settled first, whatever rights the user has.
  if (from === 'erp') return backTo('返回 ERP', 'vErp')
  return may(RUNS_COMPANY) ? backTo('返回设置', 'vApprSettings') : backTo('返回', 'vApprovalCenter')
}

/**
 * For suppliers the paper figure adds the categories stored under either word. With 3 under 纸张 and
 * 4 under the industry's word it shows 7; where both words are the same, the Set holds one and the
 * 3 are not counted twice.
 */
function figures(kind: PartyKind, { all, active, paused, levelA, cats }: ArchiveTotals) {
  // Demonstration rows are stored in the words of printing, a company's own in those of its industry.
  const main = new Set(['纸张', worded('纸张')])
  return kind === 'customer'
    ? kpis(kpi('总客户', all), kpi('合作中', active), kpi('暂停', paused), kpi('A 级', levelA))
    : kpisInLine(
        kpi('总供应商', all),
        kpi('类别数', Object.keys(cats).length),
        kpi(
          worded('纸张类'),
          sum([...main], (cat) => cats[cat] ?? 0),
        ),
      )
}

/**
 * A record must pass both the chosen chip and the search text to be listed.
 */
function found(records: readonly Party[], query: string) {
  // An unknown user id becomes 0, so `isOnTeam` is given a number in any case.
  const me = myUser().id ?? 0
  const fits = (party: Party) => {
    if (filter === '全部') return true
    if (filter === '我负责的') return isOnTeam(party, me)
    // One chosen word is compared with several customer fields, which lets state and level chips
    // share a single choice. Suppliers are compared by category alone, and the match is exact.
    return isCustomer(party) ? [party.st, party.level, party.type].includes(filter) : party.cat === filter
  }
  // The tag is searched too, so typing a category finds its records although the search hint does
  // not mention it.
  const textsOf = (party: Party) => [party.contact, partyPhone(party), party.addr, partyTag(party)]
  return records.filter((party) => fits(party) && isFound(query, partyName(party), ...textsOf(party)))
}

function partyRow(party: Party, kind: PartyKind, from: From) {
  const { id, avatar, contact, addr } = party
  return row({
    icon: avatar && face(avatar, partyName(party)),
    title: partyName(party),
    mark: tag(partyTag(party) || '—', 'blue'),
    text: [
      `👤 ${contact || '—'} ｜ 📞 ${partyPhone(party) || '—'}`,
      `📍 ${addr || '—'}`,
      keeperAndVisit(party),
    ],
    // `from` travels on to the detail page, whose back link returns to this list with it.
    open: () => show('vEntityDetail', kind, id, from),
  })
}

function addParty(kind: PartyKind) {
  const tags =
    kind === 'customer'
      ? '客户类型（批发商/商超/经销商/零售商）'
      : worded('供应类别（纸张/油墨/版材/设备配件/物流）')
  // One form serves both kinds: `tag` holds the customer's type or the supplier's category, and
  // the `kind` sent with it tells the two apart.
  const party = form({
    name: field.text(`${KIND_WORD[kind]}名称`, { required: '请输入名称', max: 100 }),
    contact: field.text('联系人姓名', { max: 50 }),
    tel: field.text('联系电话', { as: 'tel', max: 40 }),
    addr: field.text('地址', { max: 200 }),
    tag: field.text(tags, { max: 40 }),
  })
  party.sheet(`新增${KIND_WORD[kind]}`, '保存', async (values) => {
    // The name is checked before anything is posted. If the answer is no, the function ends and
    // nothing is added.
    if (await isNamedOnPurpose(kind, values.name))
      await saved(apiPost('/archive/add', { kind, ...values }), { done: '已保存' })
  })
}
