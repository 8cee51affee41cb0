/*
 * Creates the mirror of `quotes` once, for its importers to share.
 */
import { mirror } from '../../shell/mirrors'

export const QUOTES = mirror('quotes')
