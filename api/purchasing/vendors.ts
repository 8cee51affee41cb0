/*
 * Describes the requests that create and edit a supplier, with the checks on their bodies. Both
 * share the fields of `NewVendor`; an edit adds the note and the state, and names its supplier
 * apart from the changed fields.
 */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Filled, OneOf, Text } from '../schemas'
import { type Vendor, VENDOR_STATES, type VendorState } from '../warehouse/vendors'

/**
 * `mats` may be an empty list, but holds 500 entries at most.
 */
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

/** The fields that an edit may change. */
export const VendorFields = Type.Object({
  ...NewVendor.properties,
  note: Text('备注', 500),
  st: OneOf('合作状态', Object.keys(VENDOR_STATES) as VendorState[]),
})
export type VendorFields = Static<typeof VendorFields>

export interface VendorsApi {
  'POST /pur/vendor/save': { body: NewVendor; data: Vendor }
  'POST /pur/vendor/edit': { body: Editing<{ id: string }, VendorFields>; data: Vendor }
}
