import { mirror } from '../shell/mirrors'

/** The supplier master. */
export const VENDORS = mirror('vendors')
