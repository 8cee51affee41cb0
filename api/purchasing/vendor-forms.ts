/*
 * Describes what the requests to create and to edit a supplier must carry, and what they answer.
 * The edit takes over all properties of the new supplier's form, so a field added there is asked
 * for in both.
 */
import { type Static, Type } from '@sinclair/typebox'
import { Filled, OneOf, Text } from '../schemas'
import { type Vendor, VENDOR_STATES, type VendorState } from './vendors'

export const NewVendor = Type.Object({
  name: Text('供应商名称', 60),
  cat: Text('类别', 20),
  contact: Text('联系人', 40),
  phone: Text('联系电话', 30),
  addr: Text('地址', 200),
  term: Text('账期', 40),
  mats: Type.Array(Filled('供应物料'), { maxItems: 500, title: '供应物料' }),
})
export type NewVendor = Static<typeof NewVendor>

/** A text that is left empty keeps its value. */
export const VendorEdit = Type.Object({
  ...NewVendor.properties,
  id: Filled('供应商'),
  rev: Type.Integer(),
  note: Text('备注', 500),
  st: OneOf('合作状态', Object.keys(VENDOR_STATES) as VendorState[]),
})
export type VendorEdit = Static<typeof VendorEdit>

/**
 * No field of either body is optional: an edit sends the whole form, with `id` and `rev`.
 */
export interface VendorsApi {
  'POST /pur/vendor/save': { body: NewVendor; data: Vendor }
  'POST /pur/vendor/edit': { body: VendorEdit; data: Vendor }
}
