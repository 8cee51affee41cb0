import { mirror } from '../shell/mirrors'

export const LEAVES = mirror('leaves')
export const OVERTIME = mirror('overtime')
export const TRANSFERS = mirror('transfers')
export const ASSESS = mirror('assess')
export const ABNORMAL = mirror('abnormal')
