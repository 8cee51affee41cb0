import { mirror } from '../shell/mirrors'

export const LEAVES = mirror('leaves')
export const OVERTIME = mirror('overtime')
export const TRANSFERS = mirror('transfers')
