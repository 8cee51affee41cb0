/** The company's standard operations with their wages. They are a price list, and no part of any routing. */
import { type Static, Type } from '@sinclair/typebox'
import { ById, Editing, Figure, Filled, OneOf, type Saving, Text } from '../../schemas'
import type { Industry } from '../../shell/industries'

export type WageType = 'piece' | 'hourly' | 'mixed'

export interface StandardOperation {
  id: number
  seq: number
  name: string
  wage_type: WageType
  /** Yuan for a unit. 0 is for those who have a salary; nobody has set one where it is missing. */
  wage?: number
  unit: string
}

export const Wage = Type.Object({ wage: Type.Optional(Figure('工价')) })
export const OperationFields = Type.Object({
  name: Text('工序名称', 40),
  unit: Text('单位', 20),
  wage_type: OneOf('计薪方式', ['piece', 'hourly', 'mixed']),
  ...Wage.properties,
})
type OperationFields = Static<typeof OperationFields>
export const Wages = Type.Object({
  items: Type.Array(Editing(ById.properties, Wage), { minItems: 1, maxItems: 2000 }),
})
export const ByIndustry = Type.Object({ code: Filled('行业') })

export interface OperationLibraryApi {
  /** `?code=`; nothing is known of an unknown code. */
  'GET /ind/detail': { data: Partial<Pick<Industry, 'name' | 'fields'>> }
  'GET /routing/list': { data: { list: StandardOperation[]; industry: string; industryName: string } }
  'POST /routing/save': { body: Saving<ById, OperationFields>; data: ById }
  /** Replaces the whole library by an industry's operations. */
  'POST /routing/apply': { body: Static<typeof ByIndustry>; data: { count: number } }
  'POST /routing/wage/batch': { body: Static<typeof Wages>; data: null }
}
