import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Figure, Filled, Text } from '../schemas'

/** The fields that an edit may change. */
export const MaterialFields = Type.Object({
  name: Text('物料名称', 60),
  /** It stays once anything has moved. */
  unit: Filled('计量单位', 10),
  spec: Text('规格型号'),
  /** The default supplier, by its id in the supplier master. */
  vid: Type.Optional(Text('默认供应商', 20)),
  price: Figure('参考单价'),
  /** The customer sends it for what is made of it: nobody buys or pays for it. */
  supplied: Type.Optional(Type.Boolean({ title: '客户供料' })),
  /** The safety stock. */
  min: Figure('安全库存'),
  /** The shelf life in months. */
  shelf: Figure('保质期'),
  use: Text('主要用途'),
  loc: Text('默认库位', 40),
})
export type MaterialFields = Static<typeof MaterialFields>

/** What one unit weighs, in kilograms. The list of weights keeps it. */
export const UnitWeight = Type.Optional(Figure('每单位重量'))

export const NewMaterial = Type.Object({
  ...MaterialFields.properties,
  cat: Filled('物料类别', 20),
  std: Text('执行标准'),
  kg: UnitWeight,
})
export type NewMaterial = Static<typeof NewMaterial>

export interface Material extends Omit<NewMaterial, 'price' | 'kg'> {
  sku: string
  /** The default supplier's name when it was chosen, for who may not read the supplier master. */
  vendor: string
  /** Only for who may see prices. */
  price?: number
  /** The purchase whose first delivery has told the price. */
  pricedBy?: string
}

export interface MaterialsApi {
  'POST /mat/save': { body: NewMaterial; data: { sku: string } }
  'POST /mat/edit': { body: Editing<{ sku: string; kg?: number }, MaterialFields>; data: { name: string } }
}
