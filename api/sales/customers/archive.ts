/** The archive: what hangs on a customer or supplier, and the actions on it. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { type ById, type Editing, Figure, Filled, Id, type Saving, Text } from '../../schemas'
import type { Contract } from './contracts'
import { type Party, PartyId } from './parties'
import type { ArchiveTotals } from './party-rules'
import type { Dealings, LinkedDocument } from './trade'

interface OfParty {
  id: number
  /** The id of the customer or supplier. */
  party: string
}

export interface Visit extends OfParty {
  at: string
  by: string
  type: string
  txt: string
}

/** The archive and the CRM write into the same history; only the CRM asks for the way and the next day. */
export interface Follow extends OfParty {
  at: string
  by: string
  txt: string
  way: string
  next: string
}

/** What a customer buys at an agreed price, or what a supplier sells. */
export type Product = OfParty & Static<typeof ProductFields>

/** A record with all that hangs on it. Histories and contracts come newest first. */
export interface PartyFile extends Pick<Dealings, 'orders' | 'receipts'> {
  party: Party & Stamps
  visits: (Visit & Stamps)[]
  follows: (Follow & Stamps)[]
  products: (Product & Stamps)[]
  contracts: (Contract & Stamps)[]
  documents: LinkedDocument[]
  /** How many shipments a customer has, and how many of them have left. */
  shipments: { all: number; gone: number }
}

/** A record as pickers offer it. Of a customer that the caller may not open, there are only names and tag. */
export interface Listed {
  id: string
  name: string
  /** What a picker calls it, where another record has the same name. */
  label?: string
  tag: string
  contact?: string
  tel?: string
  addr?: string
  term?: string
}

const Name = Text('名称')
const Phone = Text('联系电话', 40)
const OfBoth = { contact: Text('联系人', 50), addr: Text('地址', 200) }

export const NewParty = Type.Object({
  kind: Type.Union([Type.Literal('customer'), Type.Literal('supplier')]),
  name: Name,
  tel: Phone,
  ...OfBoth,
  /** A customer's type, or a supplier's category. */
  tag: Text('类别', 40),
})

export const CustomerFile = Type.Object({
  ...OfBoth,
  name: Name,
  phone: Phone,
  type: Text('客户类型', 40),
  level: Text('等级', 20),
  term: Text('账期', 40),
  st: Text('状态', 20),
  credit: Figure('信用额度'),
})
export type CustomerFile = Static<typeof CustomerFile>
export const SupplierFile = Type.Object({
  ...OfBoth,
  name: Name,
  tel: Phone,
  cat: Text('供应类别', 40),
  tax: Text('税号', 40),
})
export type SupplierFile = Static<typeof SupplierFile>
/** The people in charge as a form has them: the collaborators with commas between. Only a manager's edit counts. */
export const TypedTeam = Type.Object({ owner: Text('负责人', 50), collabs: Text('协同人', 1000) })
export type TypedTeam = Static<typeof TypedTeam>
/** Each record takes the fields of its kind. */
export const PartyFields = Type.Object({
  ...CustomerFile.properties,
  ...SupplierFile.properties,
  ...TypedTeam.properties,
})
export type PartyFields = Static<typeof PartyFields>

/** People by user id. Who is in charge is one decision, so it counts as one field. */
export const Assignment = Type.Object({
  team: Type.Object(
    { owner: Id, collabs: Type.Array(Id, { maxItems: 100, title: '协同人' }) },
    { title: '负责人' },
  ),
})
export type Assignment = Static<typeof Assignment>

export const NewAvatar = Type.Object({
  id: PartyId,
  data: Type.String({ pattern: '^data:image/(png|jpeg);base64,', maxLength: 200_000, title: '头像' }),
})

export const NewVisit = Type.Object({
  party: PartyId,
  type: Filled('拜访方式', 20),
  /** YYYY-MM-DDTHH:MM, or empty for now. */
  at: Text('拜访时间', 20),
  by: Text('拜访人', 50),
  txt: Text('拜访内容', 2000),
})

export const NewFollow = Type.Object({ party: PartyId, txt: Text('跟进内容', 2000) })

export const ProductFields = Type.Object({
  name: Text('产品名称'),
  spec: Text('规格'),
  unit: Text('单位', 20),
  price: Type.Number({ maximum: 1e9, title: '单价' }),
  /** The smallest order, such as "500 套". */
  moq: Text('起订量', 40),
  /** A customer's product has a remark, a supplier's a lead time. */
  note: Type.Optional(Text('备注', 200)),
  lead: Type.Optional(Text('交期', 200)),
})
export const NewProduct = Type.Object({ party: PartyId, ...ProductFields.properties })
export type NewProduct = Static<typeof NewProduct>

export interface ArchiveApi {
  /**
   * `?kind=`. The totals count every record, also those that the caller may not open. `seen` counts those that they
   * may, and `first` holds enough of them to draw the top of the list.
   */
  'GET /archive/totals': { data: ArchiveTotals & { seen: number; first: (Party & Stamps)[] } }
  /** `?kind=`. Every record, for pickers. */
  'GET /archive/directory': { data: Listed[] }
  /** `?id=`. Null when there is no such record; only its owner's name when the caller may not open it. */
  'GET /archive/detail': { data: PartyFile | { lockedBy: string } | null }
  /** Who may be made owner or collaborator. */
  'GET /archive/people': { data: { id: number; name: string; dept: string }[] }
  'POST /archive/add': { body: Static<typeof NewParty>; data: { id: string } }
  'POST /archive/save': { body: Editing<{ id: string }, PartyFields>; data: null }
  'POST /archive/assign': {
    body: Editing<{ id: string }, Assignment>
    data: { owner: string; collabs: string[] }
  }
  'POST /archive/avatar': { body: Static<typeof NewAvatar>; data: null }
  'POST /archive/visit': { body: Static<typeof NewVisit>; data: null }
  'POST /archive/follow': { body: Static<typeof NewFollow>; data: null }
  'POST /archive/product/save': { body: Saving<ById, NewProduct>; data: ById }
  'POST /archive/product/del': { body: ById; data: null }
}
