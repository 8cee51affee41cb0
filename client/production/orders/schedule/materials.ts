/** The schedule's own stock of materials. */
import { sum, yuan, typedNumber } from '../../../../api/money'
import { html, adding, button, card, toast } from '../../../kit/page'
import { ask, askText } from '../../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { suppliedName } from '../../../purchasing/vendors/supplied'
import { VENDORS } from '../../../warehouse/vendors'
import { WSTOCK } from '../../../warehouse/stock/records'
import { asStored } from '../../../shell/words/demo-words'
import { inTrade, SAMPLE_MATERIAL } from '../../../shell/words/industry-words'
import { loadLists } from '../../../shell/requests/mirrors'
import { backTo, here, to } from '../../../shell/routing/routing'
import { companysOwn, remove } from '../../../shell/storage/only-here'
import { withWeekday } from '../../../kit/dates'
import { entries, firstOf } from '../fields-and-marks'
import { drawUnlocked, finish } from './on-this-device'
import { LOCAL_MATERIALS, LOCAL_MOVEMENTS, moveMaterial, nextNo, saveMaterials } from './records'
import type { LocalMaterial, Movement } from './types'

/**
 * The form for a new material offers these in this order, each put through asStored first. The
 * category is only shown on the card; no calculation here depends on it.
 */
const CATEGORIES = ['纸张', '油墨', '辅料', '板材', '其他']

const GONE = '未找到物料'

/**
 * False until a load of the suppliers has succeeded. Until then a card without a match shows "—",
 * because a missing name proves nothing yet; afterwards it says that no supplier is linked.
 */
let hasVendors = false

/**
 * The limit itself counts as low: stock 5 with warn 5 is low, 6 is not. A material entered with
 * neither number has 0 and 0, so it is marked from the start.
 */
const isLow = ({ stock, warn }: LocalMaterial) => stock <= warn

/**
 * Hands over a function instead of finished parts, so the figures and rows are read from the lists
 * when the page is drawn. The figures are left out while there are no materials.
 */
export async function vMatHome() {
  drawUnlocked(() => [
    {
      back: backTo('返回', 'vMes'),
      title: '📦 物料库存',
      sub: inTrade('原料 · 纸张 · 油墨 · 辅料', '原料 · 辅料 · 包装料'),
    },
    companysOwn('🏢 公司库存台账', to('vStock')),
    LOCAL_MATERIALS.length > 0 && figures(),
    entries([
      ['📋', '批次库存', '批次 · 库位 · 效期', 'vInvBatch'],
      ['🧮', '成本核算', 'BOM · 材料 · 人工', 'vCostSheet'],
      ['🎯', 'MRP', '算料 · 采购', 'vMRP'],
    ]),
    adding('＋ 新增物料', openMaterialForm),
    card('物料清单', rows(LOCAL_MATERIALS, materialCard, '暂无物料')),
    card('库存流水', rows(LOCAL_MOVEMENTS.slice(0, 20), movementRow, '暂无流水')),
  ])
  // The stock is on the device, so it shows at once, also without a network; the suppliers' names follow.
  hasVendors = (await here(loadLists(VENDORS, WSTOCK))).ok
}

function figures() {
  // Counted with the same test that marks the cards, so this figure and the red tags agree.
  const low = LOCAL_MATERIALS.filter(isLow).length
  return kpis(
    kpi('物料种类', LOCAL_MATERIALS.length),
    kpi('库存总值', yuan(sum(LOCAL_MATERIALS, ({ stock, price }) => stock * price))),
    kpi('库存预警', toned(low, low ? 'red' : 'green')),
    kpi('近 20 条流水', LOCAL_MOVEMENTS.length),
  )
}

/**
 * The buttons hand on the material as it was at this drawing. The movement and warning forms
 * therefore look it up again before they change it.
 */
function materialCard(material: LocalMaterial) {
  const { name, cat, spec, price, unit, stock, warn, note } = material
  // Suppliers are linked by the exact name alone, so two materials of one name show the same
  // suppliers, and a name spelt differently shows none.
  const suppliers = VENDORS.filter(({ mats }) =>
    mats.some((supplied) => suppliedName(supplied) === name),
  ).map((vendor) => vendor.name)
  return row({
    title: name,
    mark: isLow(material) ? tag('⚠ 预警', 'red') : tag('正常', 'green'),
    text: [
      spec ? `${cat} · ${spec}` : cat,
      html`库存 ${toned(fmt(stock), isLow(material) && 'red')} ${unit}（预警 ≤${warn}）`,
      `供应：${suppliers.join('、') || (hasVendors ? '未关联供应商' : '—')}`,
      ...(note ? [`备注 ${note}`] : []),
    ],
    end: `${yuan(price)}/${unit}`,
    buttons: [
      button('＋ 入库', () => openMovementForm(material, 'in'), isLow(material) ? 'small main' : 'small'),
      button('− 出库', () => openMovementForm(material, 'out'), 'small'),
      button('编辑', () => editWarning(material), 'small'),
      button('删除', () => forget(material), 'small danger'),
    ],
  })
}

/**
 * Only the material goes. Its movements carry their own copy of name and unit, so they stay
 * readable without it. The question mentions the stock only when there is some.
 */
async function forget(material: LocalMaterial) {
  const { name, stock, unit } = material
  if (await ask(`删除物料「${name}」？${stock ? `\n库存 ${fmt(stock)} ${unit} 一并删除，流水保留` : ''}`))
    remove(LOCAL_MATERIALS, material)
}

function movementRow({ type, name, qty, unit, time }: Movement) {
  const [sign, way] = type === 'in' ? ['🟢', '入库'] : ['🔵', '出库']
  return row({ title: `${sign} ${name} · ${way} ${qty} ${unit}`, end: withWeekday(time) })
}

function openMaterialForm() {
  const entry = form({
    name: field.text('物料名称 *', { hint: inTrade('如 铜版纸 157g', `如 ${SAMPLE_MATERIAL}`), max: 60 }),
    cat: firstOf('分类', CATEGORIES.map(asStored)),
    unit: field.text('单位', {
      value: inTrade('令', '件', 'kg'),
      hint: inTrade('令/kg/张', '件/kg/桶'),
      max: 20,
      required: true,
    }),
    stock: field.number('期初库存', { hint: '0' }),
    warn: field.number('预警值 ≤', { hint: '0' }),
    price: field.number('单价(元)', { hint: '0' }),
    note: field.text('规格 / 备注', {
      hint: inTrade('如 787×1092 或 用途说明', '如 1220×2440 或 用途说明', '如 40×30×25cm 或 用途说明'),
      max: 200,
    }),
  })
  // A number left blank arrives as undefined and becomes 0. The opening stock is set directly,
  // without moveMaterial, so it leaves no entry among the movements. What was typed as
  // specification or remark goes into note; spec stays empty, and the card then shows the category
  // alone.
  entry.sheet('＋ 新增物料', '新增', ({ name, cat, unit, stock = 0, warn = 0, price = 0, note }, box) => {
    if (!name) return toast('请填写物料名称', false)
    LOCAL_MATERIALS.push({
      no: nextNo(LOCAL_MATERIALS),
      name,
      cat,
      unit,
      stock,
      warn,
      price,
      spec: '',
      note,
    })
    return finish(box, saveMaterials(), '已新增')
  })
}

/**
 * One form serves both directions. When the note is left empty, the movement is logged with a
 * standard purpose, which for "out" is 领用 and not the 出库 of the title.
 */
function openMovementForm(material: LocalMaterial, type: Movement['type']) {
  const [sign, way, purpose] =
    type === 'in' ? (['＋', '入库', '入库'] as const) : (['−', '出库', '领用'] as const)
  const entry = form({
    qty: field.number(`数量（当前 ${material.stock} ${material.unit}）`, { hint: '数量' }),
    note: field.text('用途/来源说明', { hint: '如 供应商到货 / 生产领用', max: 200 }),
  })
  entry.sheet(`${sign} ${way} · ${material.name}`, `确认${way}`, (values, box) => {
    const { qty = 0 } = values
    if (qty <= 0) return toast('请输入数量', false)
    // The label shows the stock from when the form was opened, but the check needs the stock of
    // now. If the label said 10 and 4 are left, taking 6 is refused.
    const held = LOCAL_MATERIALS.now(material)
    if (!held) return toast(GONE, false)
    // Taking exactly what is held is allowed and leaves 0. This has to come before moveMaterial,
    // which subtracts without checking.
    if (type === 'out' && qty > held.stock) return toast('出库数量超过库存', false)
    moveMaterial(held, type, qty, values.note || purpose)
    return finish(box, saveMaterials(), `${way}成功`)
  })
}

async function editWarning(material: LocalMaterial) {
  const answer = await here(askText('修改预警值(≤):', String(material.warn)))
  // Cancelling and a blank answer both leave the limit as it was; to set it to zero, 0 has to be
  // typed.
  if (!answer?.trim()) return
  const warn = typedNumber(answer)
  if (!Number.isFinite(warn)) return toast('预警值请填数字', false)
  // Looked up after the dialog, since the material may have been changed or deleted while the
  // question was open.
  const held = LOCAL_MATERIALS.now(material)
  if (!held) return toast(GONE, false)
  held.warn = warn
  return saveMaterials()
}
