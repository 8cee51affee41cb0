/** The forms for a supplier's shipment and for the receipt of goods. */
import { sum } from '../../../api/money'
import { receiptFault, shipmentFault } from '../../../api/purchasing/hub/faults'
import { orderLines } from '../../../api/purchasing/hub/figures'
import type { AwaitedOrder, NewReceipt } from '../../../api/purchasing/hub/hub'
import type { OrderLine, Signer } from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { RAW_STORE } from '../../../api/warehouse/rules'
import { html, button, callout, facts, notes, sideBySide, dotted } from '../../kit/page'
import { fmt } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { myName, may } from '../../shell/session/user'
import { loadLists } from '../../shell/requests/mirrors'
import { loaded, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { here, show } from '../../shell/routing/routing'
import { locationsOf } from '../../warehouse/stock/locations'
import {
  keyOf,
  stockByKey,
  WAREHOUSES,
  whOf,
  rowsIn,
  WSTOCK,
  usableStores,
} from '../../warehouse/stock/records'
import { barred, hint } from '../texts'
import { evidence, formSheet, sendUnless } from './forms-and-figures'
import { loadArrival, loadOrder, refreshOrder } from './records'

/** One number field for each of the order's lines, named by a word and the line's place: `ok0`, `ok1`. */
function perLine<Word extends string>(word: Word, label: string, values: number[]) {
  // A value's place in the list is its only tie to an order line. The sheets and the save
  // functions rebuild the same names from the index of the same lines, so the lines must keep
  // their order while a form is open.
  const fields = values.map((value, at) => [`${word}${at}`, field.number(label, { value, hint: label })])
  // `Object.fromEntries` forgets the pattern of the names, and the cast restores it so that
  // `ok${at}` can be read from the draft with its type. The type accepts any index, even one past
  // the last line.
  return Object.fromEntries(fields) as Record<`${Word}${number}`, ReturnType<typeof field.number>>
}

/**
 * Takes the order's lines, offers what is still to be shipped of each, and posts the quantities on
 * save. If the order can't be loaded, no sheet opens.
 */
export async function shipmentForm(no: string) {
  const file = await loaded(loadOrder(no))
  if (!file) return
  const head = {
    date: field.date('发货日期', { value: dayText(), required: true }),
    eta: field.date('预计到达', { value: dayText(3) }),
    carrier: field.text('承运方', { value: '供应商自送', hint: '如：顺达物流 / 供应商自送', max: 40 }),
    tracking: field.text('运单号', { hint: '如：SD88120451', max: 60 }),
  }
  // Taken once, when the form opens, for the prefilled numbers and the count of quantities to
  // send. The sheet and the check call `orderLines(file)` again, so a change in `file` reaches
  // them but not these values.
  const left = orderLines(file).map(({ toShip }) => toShip)
  // `Object.assign` adds the quantity fields to `head` itself, which puts the shared fields and
  // those per line into one draft.
  const entry = form(Object.assign(head, perLine('qty', '本次发货数量', left)))

  const save = () => {
    const { draft } = entry
    const { date, eta, carrier, tracking } = draft
    // An emptied field counts as 0, so a part of the order can be shipped: with 10 and 5 left and
    // the second field cleared, this gives [10, 0]. The zero must stay in the list, because the
    // request names no goods and the place alone says which line is meant.
    const quantities = left.map((_, at) => draft[`qty${at}`] ?? 0)
    // The number of shipments this form knows of, sent along so that the back end can tell if it
    // was filled in on an outdated order. It is read at each save, not when the form opens.
    const seen = { shipments: file.order.shipments.length }
    // The request sits in a function, so nothing is posted until both the rule and the form have
    // accepted the entries.
    return sendUnless(shipmentFault(orderLines(file), quantities), entry, () =>
      saved(apiPost('/pur/po/ship', { po: no, seen, date, eta, carrier, tracking, quantities }), {
        done: (shipment) => `发货已登记 ${shipment.no}，在途 ${fmt(sum(quantities))}`,
        next: () => show('vPoDetail', no),
        refused: () => refreshOrder(file),
      }),
    )
  }

  formSheet(
    '供应商发货登记',
    () => [
      hint(dotted(no, file.order.sup)),
      sideBySide(entry.fields('date', 'eta', 'carrier', 'tracking')),
      orderLines(file).map(({ name, qty, unit, shipped, toShip }, at) =>
        section(
          '',
          html`<b>${name}</b>`,
          hint(barred(`订购 ${fmt(qty)} ${unit}`, `已发 ${fmt(shipped)}`, `待发 ${fmt(toShip)}`)),
          entry.fields(`qty${at}`),
        ),
      ),
      notes('登记后该数量进入「在途货物」，到货验收后自动从在途扣减', '发货数量不能超过待发数量'),
    ],
    () => button('确认发货', save, 'main'),
  )
}

/** The places of a warehouse, first where the ordered goods lie already. */
function binsOf(items: readonly Pick<OrderLine, 'sku'>[], wh = RAW_STORE) {
  // Goods with no stock row in this warehouse add nothing, as `flatMap` drops the empty list.
  const there = items.flatMap(({ sku }) => stockByKey(keyOf({ sku, wh }))?.loc ?? [])
  const used = rowsIn(wh).map(({ loc }) => loc)
  // A `Set` keeps the first occurrence and its order. With the goods in B2 and the warehouse's
  // places A1 and B2, the result is B2, A1. The order matters, because `receiptEntry` preselects
  // the first place.
  return [...new Set([...there, ...locationsOf(whOf(wh), ...used)])]
}

/**
 * Loads the arrival and the stock lists side by side and needs both: without either one, no sheet
 * opens.
 */
export async function receiptForm(no: string) {
  const [order, lists] = await Promise.all([loaded(loadArrival(no)), loaded(loadLists(WSTOCK, WAREHOUSES))])
  if (!order || !lists) return
  // Must come after the lists are loaded, since building the fields already looks up the
  // warehouses and the places in them.
  const entry = receiptEntry(order)
  formSheet(
    '录入验收单',
    () => [
      hint(dotted(no, order.sup)),
      entry.fields('date'),
      facts(['预计到货', order.expectDate]),
      sideBySide(entry.fields('whId', 'bin')),
      callout(stockHint(entry.draft), 'green'),
      order.lines.map(({ name, qty, unit, received, mayCome }, at) =>
        section(
          '',
          html`<b>${name}</b>`,
          hint(barred(`订购 ${fmt(qty)} ${unit}`, `已验收 ${fmt(received)}`, `待收 ${fmt(mayCome)}`)),
          sideBySide(entry.fields(`ok${at}`, `bad${at}`)),
        ),
      ),
      entry.fields('deliveryPhotos', 'receiptPhotos'),
      html`<b class="must">手写签名（三方签字）</b>`,
      section('', entry.fields('deliveryName', 'deliverySign')),
      section('', entry.fields('receiverName', 'receiverSign')),
      section('', entry.fields('reviewerName', 'reviewerSign')),
      notes(
        '合格数不能超过待收数量',
        '不良数单独记录，不参与付款计算',
        '送货单与收货照片为验收凭证，必传（各 1-3 张）',
      ),
    ],
    () => button('确认验收', () => saveReceipt(order, entry), 'main'),
  )
}

/**
 * Derived from the function, so a field added or renamed there is checked wherever the draft is
 * read.
 */
type ReceiptEntry = ReturnType<typeof receiptEntry>

/**
 * Builds the fields of a receipt and keeps the place in step with the warehouse. `wh` is shared by
 * the list of places and the change handler below.
 */
function receiptEntry({ lines }: AwaitedOrder) {
  // The warehouse that the places currently belong to. If the choice is cleared and this becomes
  // undefined, the default in `binsOf` applies and the places of `RAW_STORE` are listed.
  let wh: string | undefined = RAW_STORE
  // A function and not a list, so that each call follows the current `wh`.
  const bins = () => binsOf(lines, wh)
  const head = {
    date: field.date('收货时间', { value: dayText(), required: true }),
    whId: field.select(
      '收货仓库',
      usableStores().map(({ id, name, type }) => [id, `${name}（${type}）`] as const),
      { value: wh, required: true },
    ),
    bin: field.select('入库仓位', () => bins().map((bin) => [bin, `${bin} 仓位`] as const), {
      value: bins()[0],
      required: true,
    }),
    deliveryPhotos: evidence('供应商送货单原件'),
    receiptPhotos: evidence('收货现场照片'),
    deliveryName: field.text('送货人', { hint: '请输入送货人姓名', max: 40 }),
    deliverySign: field.signature('送货人签名'),
    receiverName: field.text('验收人', { hint: '验收人', value: myName(), max: 40 }),
    receiverSign: field.signature('收货 / 验收人签名'),
    reviewerName: field.text('复核人', { hint: '请输入复核人姓名', max: 40 }),
    reviewerSign: field.signature('复核人签名'),
  }
  // Each line starts as if all that may still come had arrived in order: with 20 to come, the
  // accepted count starts at 20 and the defective count at 0.
  const open = lines.map(({ mayCome }) => mayCome)
  const none = open.map(() => 0)
  const entry = form(
    Object.assign(head, perLine('ok', '本次合格数', open), perLine('bad', '不良数', none)),
    ({ whId }): void => {
      // Changes that leave the warehouse alone must stop here, or they would put a place the user
      // has picked back to the first one.
      if (whId === wh) return
      // Has to be set before `bins()` is called on the next line, which would otherwise return a
      // place of the previous warehouse.
      wh = whId
      entry.set({ bin: bins()[0] })
    },
  )
  return entry
}

/**
 * Reads the draft at each drawing of the sheet. Both choices must be there before the warehouse is
 * looked up for its name.
 */
const stockHint = ({ whId, bin }: ReceiptEntry['draft']) =>
  whId && bin ? `合格数量将自动入库：${whOf(whId).name} / ${bin}，并生成入库单` : '请选择收货仓库与仓位'

function saveReceipt(order: AwaitedOrder, entry: ReceiptEntry) {
  const { draft } = entry
  // A choice that was not made becomes an empty text, so that the receipt is complete in type and
  // the rule can judge it.
  const { date, whId = '', bin = '' } = draft
  // Puts the names of two fields together from the signer: `delivery` reads `deliveryName` and
  // `deliverySign`. The fields in `receiptEntry` must keep to this pattern.
  const sign = (signer: Signer) => ({ name: draft[`${signer}Name`], img: draft[`${signer}Sign`] })
  // The counts go by the place of the line, with 0 for an empty field, so no line may be left out.
  // `seen` carries the number of receipts known to this form.
  const receipt: NewReceipt = {
    po: order.no,
    seen: { receipts: order.receipts },
    date,
    whId,
    bin,
    counts: order.lines.map((_, at) => ({ ok: draft[`ok${at}`] ?? 0, bad: draft[`bad${at}`] ?? 0 })),
    photos: { delivery: draft.deliveryPhotos, receipt: draft.receiptPhotos },
    signs: { delivery: sign('delivery'), receiver: sign('receiver'), reviewer: sign('reviewer') },
  }
  // The object that the rule checks is the one that is posted, so later typing can't slip in
  // between.
  return sendUnless(receiptFault(order.lines, receipt), entry, () =>
    saved(apiPost('/pur/po/receive', receipt), {
      // The two flags of the reply shape the text: with neither set it reads "验收单已生成（部分验收）". The
      // warehouse and place are those held at the time of saving.
      done: ({ isStocked, isFull }) =>
        `验收单已生成${isStocked ? `，已自动入库 ${whOf(whId).name}/${bin}` : ''}（${isFull ? '已全部验收' : '部分验收'}）`,
      // Goods may be received by someone without the `prices` right. The hub's home shows such a
      // user just the lock, so they go to the warehouse's view instead.
      next: () => (may('prices') ? show('vPoDetail', order.no) : show('vWInOut')),
      // The new data is written into the same `order` object, because the open sheet and the next
      // save both hold it. They then see the new quantities and the new `receipts` count, while
      // the entries in the form stay as typed.
      refused: async () => Object.assign(order, (await here(loadArrival(order.no))).data),
    }),
  )
}
