/** A new material, and the change of one. */
import type { Material, MaterialFields, NewMaterial } from '../../../api/warehouse/materials'
import { askText } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { inTrade, SAMPLE_MATERIAL } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { vendorChoices, VENDORS } from '../vendors'
import { categoryName } from '../stock/records'
import { WEIGHTS } from '../../production/goods'
import { MATERIALS } from './records'

/**
 * Split at blanks, so a unit must not contain one. The order here is the order of the choices.
 */
const UNITS =
  '卷 版 桶 袋 扎 令 张 本 个 公斤 吨 米 根 件 套 双 箱 盒 瓶 把 块 片 台 份 升 平方米 平方英尺 立方米'.split(
    ' ',
  )
/**
 * Serves as label and as value of the last choice; nameUnit recognises it by comparing the text.
 */
const OTHER_UNIT = '其他单位…'

/** Lets the user type a unit that the list lacks. */
async function nameUnit({ unit }: { unit?: string }, choose: (unit: string) => void) {
  if (unit !== OTHER_UNIT) return
  // Puts a real unit in the field before asking, so the words of the extra choice can't be saved
  // as a unit. If the dialog is cancelled or only blanks are typed, this unit stays. Otherwise the
  // typed one replaces it, trimmed and cut to 10 characters.
  choose(inTrade('卷', '件'))
  const typed = (await askText('计量单位（如 打、令、平方英尺）'))?.trim()
  if (typed) choose(typed.slice(0, 10))
}

/** What can be entered about a material. `held` has what stands in the fields at first. */
function materialFields(held: Partial<Material & { kg: number }>) {
  const { unit = inTrade('卷', '件') } = held
  // A unit that was once typed by hand is not in UNITS. It is put in front, or the select would
  // lack the value that the material already has.
  const units = UNITS.includes(unit) ? UNITS : [unit, ...UNITS]
  const none = VENDORS.length ? '请选择' : '暂无供应商档案'
  // Shared by the new and the changed material. The `satisfies` at the end makes a missing field a
  // type error.
  return {
    name: field.text('物料名称', {
      value: held.name,
      hint: inTrade('如 牛皮纸 120g', `如 ${SAMPLE_MATERIAL}`),
      required: '请输入物料名称',
    }),
    unit: field.select('计量单位', [...units, OTHER_UNIT], { value: unit, required: true }),
    spec: field.text('规格型号', {
      value: held.spec,
      hint: inTrade('787×1092mm', '1220×2440mm', '40×30×25cm'),
    }),
    vid: field.select('默认供应商', vendorChoices(), { value: held.vid, none }),
    price: field.number('参考单价（元）', { value: held.price, hint: '0.00', min: 0 }),
    supplied: field.toggle('客户供料', {
      value: held.supplied,
      note: '由客户送来，不采购、不付款。到货时由仓库开「入库单」，参考单价留空',
    }),
    min: field.number('安全库存', { value: held.min, min: 0 }),
    shelf: field.number('保质期（月）', { value: held.shelf, min: 0 }),
    use: field.text('主要用途', { value: held.use, hint: '用于…' }),
    loc: field.text('默认库位', { value: held.loc }),
    kg: field.number('每单位重量（kg）', {
      value: held.kg,
      min: 0,
      hint: '如每张 0.05',
      note: '填写后可按公斤、吨采购和入库',
    }),
  } satisfies Record<keyof MaterialFields | 'kg', unknown>
}

/**
 * The vendors must be there before the fields are built, because the choices and the
 * demonstration's first vendor are read from VENDORS at once.
 */
export async function vMatNew() {
  await ready([VENDORS])
  const categories = ['纸张', '油墨', '耗材', '包装', '其他'].map(
    (cat) => [cat, categoryName({ cat })] as const,
  )
  // Orders propose supplier and price, and the stock is valued at the price, so a real company's are never made up.
  const invented = isDemoCompany() ? { vid: VENDORS[0]?.id, price: 200 } : {}
  // Taken apart so that the category can follow the name, and the standard can come before the
  // use. `figures` keeps the rest: vendor, price, supplied, minimum and shelf life.
  const { name, spec, use, loc, kg, unit, ...figures } = materialFields({
    ...invented,
    min: 20,
    shelf: 24,
    loc: 'A-01',
  })
  const fields = {
    name,
    cat: field.select('物料类别', categories, { value: categories[0]![0], required: true }),
    spec,
    unit,
    ...figures,
    std: field.text('执行标准', { hint: 'GB/T xxxx' }),
    use,
    loc,
    kg,
  } satisfies Record<keyof NewMaterial, unknown>
  // The callback names `entry` before it has its value. That works as long as form calls it later,
  // on a change, and not while it builds the form.
  const entry = form(fields, (draft) => nameUnit(draft, (own) => entry.set({ unit: own })))
  drawPage(
    { back: backTo('返回原料档案', 'vMaterials'), title: '新增原料', sub: '建立物料主数据' },
    entry.panel('保存原料档案', ({ price = 0, min = 0, shelf = 0, ...texts }) =>
      saved(apiPost('/mat/save', { ...texts, price, min, shelf }), {
        alert: true,
        // The code comes from the reply, since the form has no field for it.
        done: ({ sku }) =>
          `原料档案已建立\n${sku} · ${texts.name}\n类别：${categoryName(texts)}\n安全库存：${min}`,
        next: () => show('vMaterials'),
      }),
    ),
  )
}

/**
 * An unknown code goes to vMatDetail, which tells the user that there is no such material.
 */
export async function vMatEdit(sku: string) {
  await ready([MATERIALS, VENDORS, WEIGHTS])
  const material = MATERIALS.by('sku').get(sku)
  if (!material) return show('vMatDetail', sku)
  const weighs = WEIGHTS.by('sku').get(sku)?.kg
  const fields = materialFields({ ...material, kg: weighs })
  const entry = form({ ...fields, price: { ...fields.price, when: () => may('prices') } }, (draft) =>
    nameUnit(draft, (unit) => entry.set({ unit })),
  )
  // Read at the moment of saving. The weight is left out here because changedWeight sends it by
  // its own rule.
  const edit = () =>
    entry.edit(({ name, unit, spec, vid, supplied, use, loc, price = 0, min = 0, shelf = 0 }) => {
      return { name, unit, spec, vid, supplied, use, loc, price, min, shelf }
    })
  // Tells an untouched weight from a cleared one. With 0.05 on record, 0.05 gives undefined, an
  // emptied field gives 0, and 0.06 gives 0.06.
  const changedWeight = () => (entry.draft.kg === weighs ? undefined : (entry.draft.kg ?? 0))
  const detail = () => show('vMatDetail', sku)
  return drawPage(
    { back: ['返回详情', detail], title: '编辑原料档案', sub: sku },
    entry.panel('保存修改', () =>
      saved(apiPost('/mat/edit', { sku, kg: changedWeight(), ...edit() }), {
        alert: true,
        done: ({ name }) => `已保存\n${name}`,
        next: detail,
      }),
    ),
  )
}
