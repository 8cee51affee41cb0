/*
 * Draws the forms for entering a supplier and for changing one. Both take their inputs from one
 * set of fields, post what was entered, and then show another screen: the list after a new
 * supplier, the supplier's page after a change. The stock records are loaded before the fields are
 * built, because the choice of materials is worked out from them.
 */
import type { NewVendor, VendorFields } from '../../../api/purchasing/vendors'
import { type Vendor, VENDOR_STATES, type VendorState } from '../../../api/warehouse/vendors'
import { field, form } from '../../kit/form'
import { panel } from '../../kit/page'
import { worded } from '../../shell/words/industry-words'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawGone, drawPage, show } from '../../shell/routing/routing'
import { WAREHOUSES, WSTOCK } from '../../warehouse/stock/records'
import { VENDORS } from '../../warehouse/vendors'
import { suppliedChoices } from './supplied'

/** What can be entered about a supplier. `held` has what stands in the fields at first. */
function vendorFields(held: Partial<Vendor>) {
  const text = (label: string, value: string | undefined, max: number, more = {}) =>
    field.text(label, { value, hint: `请输入${label}`, max, ...more })
  // The `satisfies` below makes the compiler refuse a field that is missing here or unknown to
  // `VendorFields`.
  return {
    name: text('供应商名称', held.name, 60, { required: true }),
    cat: text('类别', held.cat, 20, { note: worded('纸张/油墨/耗材/包装/设备') }),
    contact: text('联系人', held.contact, 40),
    phone: text('联系电话', held.phone, 30, { as: 'tel' }),
    addr: text('地址', held.addr, 200),
    term: text('账期', held.term, 40, { note: '月结 30 天 / 月结 45 天 / 货到付款 / 现款' }),
    note: text('备注', held.note, 500),
    st: field.one('合作状态', Object.keys(VENDOR_STATES) as VendorState[], {
      value: held.st,
      required: true,
    }),
    mats: materialsField(held.mats ?? []),
  } satisfies Record<keyof VendorFields, unknown>
}

export async function vVendorNew() {
  await ready([WSTOCK, WAREHOUSES])
  // A new supplier is asked for neither a note nor a state, so both are taken out before the form
  // is made. The rest starts with a category and a payment term already filled in.
  const { note: _, st: _st, ...asked } = vendorFields({ cat: '其他', term: '月结 30 天' })
  const entry = form(asked satisfies Record<keyof NewVendor, unknown>)
  const save = entry.view('保存供应商', (values) =>
    saved(apiPost('/pur/vendor/save', values), {
      alert: true,
      done: ({ name, term }) => `已新增供应商：${name}\n${term}`,
      next: () => show('vVendors'),
    }),
  )
  const head = {
    back: backTo('返回供应商档案', 'vVendors'),
    title: '新增供应商',
    sub: '登记后即可在入库单选择',
  }
  drawPage(head, panel(save))
}

export async function vVendorEdit(id: string) {
  await ready([VENDORS, WSTOCK, WAREHOUSES])
  const held = VENDORS.by('id').get(id)
  // The id may belong to a supplier that is gone, which can be told only once `VENDORS` is loaded.
  if (!held) return drawGone('供应商')
  const entry = form(vendorFields(held))
  const toDetail = () => show('vVendorDetail', id)
  const save = entry.view('保存修改', () =>
    saved(apiPost('/pur/vendor/edit', { id, ...entry.edit() }), {
      alert: true,
      done: ({ name }) => `已保存：${name}`,
      next: toDetail,
    }),
  )
  drawPage({ back: ['返回供应商详情', toDetail], title: '编辑供应商', sub: held.name }, panel(save))
}

/**
 * Offers the known materials, followed by those the supplier already has but that are no longer
 * known, under the text they are stored by. If M-1 is known and `value` is M-1 and M-9, then M-9
 * is added as its own label. Otherwise the field would hold a value without a choice for it.
 */
function materialsField(value: string[]) {
  const known = new Map(suppliedChoices())
  const choices = [
    ...known,
    ...value.filter((material) => !known.has(material)).map((material) => [material, material] as const),
  ]
  const note = choices.length ? '可多选，关联后入库单可直接选' : '还没有物料；建立原料档案后可在编辑中关联'
  return field.many('供应物料', choices, { value, note })
}
