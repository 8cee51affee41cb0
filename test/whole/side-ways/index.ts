/**
 * The screens to which no tap of the walk leads: they lie behind a save, a scan or a record that the demonstration
 * lacks, or they belong to another kind of company. Each way brings about what its screens need, and goes there.
 */
import { OF_BUSINESS } from './business'
import { OF_PEOPLE } from './people'
import { OF_TRADES } from './trades'
import type { SideWays } from './way'

export const SIDE_WAYS: SideWays = { ...OF_TRADES, ...OF_PEOPLE, ...OF_BUSINESS }
