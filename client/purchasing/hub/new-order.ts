/*
 * Lets a user order goods from a supplier and posts the order to the back end. The suppliers and
 * stock lists are loaded first, and the sheet opens only with both. While the user types, the
 * material name is matched against the known goods: a match ties the order to a stock row, and
 * other text stays a free name. Saving passes through the order rule, the form's own checks and a
 * question about the price before anything is sent. Success leads to the hub's list of orders.
 */
import { orderFault } from '../../../api/purchasing/hub/faults'
import type { HubTotals } from '../../../api/purchasing/hub/hub'
import { dayText } from '../../../api/times'
import type { StockRow } from '../../../api/warehouse/stock'
import { button, link, callout, facts, sideBySide } from '../../kit/page'
import { seenOf } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { INDUSTRY } from '../../shell/words/industry'
import { SAMPLE_MATERIAL } from '../../shell/words/industry-words'
import { loadLists } from '../../shell/requests/mirrors'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { WEIGHTS } from '../../production/goods'
import { MATERIALS } from '../../warehouse/materials/records'
import { goodsNames, WSTOCK, stockRowOf } from '../../warehouse/stock/records'
import { isPriceMeant } from '../usual-price'
import { formSheet, sendUnless } from './forms-and-figures'
import { showHub } from './records'

/** `totals` are those that the hub shows. */
export async function orderForm(totals: HubTotals) {
  const [suppliers, stock] = await Promise.all([
    loaded(apiGet('/pur/po/suppliers')),
    loaded(loadLists(WSTOCK, MATERIALS, WEIGHTS)),
  ])
  if (!suppliers || !stock) return
  // Keyed by label, because the text field returns the suggested label and not the `sku`. If two
  // goods share a label, the later one wins.
  const offered = new Map([...goodsNames()].map(([sku, label]) => [label, stockRowOf(sku)!]))
  // The stock row that the typed name stands for, or undefined for a free name. The change handler
  // sets it and `save` reads it.
  let chosen: StockRow | undefined
  // With suppliers on file the first is preselected and there is no blank choice. Without any, the
  // field offers a link to where one can be added.
  const fields = {
    supId: field.select(
      '供应商',
      suppliers,
      suppliers.length
        ? { value: suppliers[0]!.id, none: false }
        : {
            none: '暂无供应商',
            note: link('先到档案中添加供应商 ›', () => show('vEntityAdmin', 'supplier')),
          },
    ),
    name: field.text('物料名称', { hint: `如：${SAMPLE_MATERIAL}`, max: 100, suggest: [...offered.keys()] }),
    qty: field.number('数量', { hint: '0' }),
    unit: field.text('单位', {
      value: INDUSTRY === 'print' ? '令' : '个',
      hint: '如 张、公斤',
      required: true,
      max: 20,
    }),
    price: field.number('单价', { hint: '0' }),
    expectDate: field.date('预计到货时间', { value: dayText(7), required: true }),
    contractNo: field.text('合同号', { hint: `HT-${dayText().slice(0, 4)}-0xx`, max: 40 }),
    payTerm: field.text('付款方式', { value: '月结 30 天', max: 40 }),
    terms: field.text('合同条款', {
      value: '验收合格后按合同约定付款',
      hint: '如：验收合格后按月结算，质保 6 个月',
      max: 500,
    }),
  }
  const entry = form(fields, ({ name }) => {
    const goods = offered.get(name)
    // Goes on only when the goods change. Otherwise an edit to another field would undo a unit
    // that the user has changed by hand.
    if (goods === chosen) return
    chosen = goods
    // The stock takes the goods in its own unit, or in one that it can convert.
    if (goods) entry.set({ unit: goods.unit })
  })

  function save() {
    // Takes out the fields that need a default; `texts` keeps the rest, including the typed name.
    const { supId = '', qty = 0, price = 0, ...texts } = entry.draft
    const goods = { sku: chosen?.sku, name: chosen?.name ?? texts.name, qty, price }
    // `goods` must be spread after `texts`, so that the name from the stock row replaces the typed
    // label.
    const order = { ...texts, ...goods, supId, seen: seenOf(totals, 'orders') }
    return sendUnless(orderFault(order), entry, async () => {
      // Asked last, when the order has passed the other checks. If the user says no, nothing is
      // sent and the entries stay as they are.
      if (!(await isPriceMeant(order))) return
      await saved(apiPost('/pur/po/save', order), {
        done: ({ no }) => `采购单已创建 ${no}`,
        next: () => showHub('采购单'),
      })
    })
  }

  // The order day is shown for information and is not part of what is posted.
  formSheet(
    '新建采购单',
    () => [
      entry.fields('supId', 'name'),
      sideBySide(entry.fields('qty', 'unit')),
      entry.fields('price'),
      facts(['下单时间', dayText()]),
      entry.fields('expectDate'),
      callout('📦 下单后系统按「订购数量 − 已验收数量」自动计算在途货物'),
      sideBySide(entry.fields('contractNo', 'payTerm')),
      entry.fields('terms'),
    ],
    () => button('提交采购', save, 'main'),
  )
}
