/*
 * Creates the mirror of inspect when the module loads, for importers to share.
 */
import { mirror } from '../shell/mirrors'

export const INSPECT = mirror('inspect')
