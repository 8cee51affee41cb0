/** The register of fixed assets. Amounts are yuan. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Saving, Text, Typed } from '../../schemas'
import type { Who } from '../../org/who'
import { Period } from './fields'
import type { SubjectCode } from './subjects'

export interface AssetRecord extends Omit<AssetFields, 'origin_value' | 'dep_years' | 'salvage_rate'> {
  id: number
  code: string
  /** 0 while an imported machine has no cost yet. */
  origin_value: number
  deptId?: number
  keeperIs?: Pick<Who, 'id' | 'emp'>
  dep_years: number
  salvage_rate: number
  /** The line and machine that it was imported from. */
  machine?: string
  /** Who registered it. */
  by?: string
  /** The day on which it was taken out of the register, which keeps what had been charged for it. */
  disposed?: string
}

export interface Asset extends AssetRecord {
  cat_name: string
  acc_dep: number
  /** The part of it from before the books began. It stands in the opening balance of 1602. */
  opening_dep: number
  net_value: number
  monthly: number
  dep_pct: number
  /** The account that its depreciation is charged to. */
  subject_code: SubjectCode
}

type AssetCategories = Record<string, { name: string; years: number; salvage: number }>

export const AssetFields = Type.Object({
  name: Text('资产名称'),
  cat: Text('资产类别'),
  spec: Text('规格型号'),
  origin_value: Typed('原值'),
  buy_date: Text('购置日期', 10),
  /** The department's and the keeper's names that day. Replies give those of today. */
  use_dept: Text('使用部门'),
  location: Text('存放位置'),
  keeper: Text('责任人'),
  /** Empty takes the category's. */
  dep_years: Typed('折旧年限'),
  salvage_rate: Typed('残值率'),
})

export type AssetFields = Static<typeof AssetFields>

export const OfPeriod = Type.Object({ period: Period })

export interface AssetsApi {
  'GET /fin/asset/list': {
    data: { list: Asset[]; sum: Record<'count' | 'origin' | 'acc' | 'net' | 'monthly', number> }
  }
  /** With the names that the editor suggests. */
  'GET /fin/asset/cats': { data: { cats: AssetCategories; depts: string[]; people: string[] } }
  /** `corrected` counts the months whose depreciation was booked from another cost. */
  'POST /fin/asset/save': {
    body: Saving<ById, AssetFields>
    data: ById & { code: string; corrected: number }
  }
  'POST /fin/asset/del': { body: ById; data: null }
  /** `?period=` */
  'GET /fin/asset/dep': { data: { list: { asset_id: number; amount: number; acc_after: number }[] } }
  /** `msg` says why `count` is 0. */
  'POST /fin/asset/depreciate': {
    body: Static<typeof OfPeriod>
    data: { count: number; amount: number; vno: string; msg: string }
  }
  'POST /fin/asset/import-equip': { data: { imported: number } }
}
