/** The boards of energy and OEE. */
import type { BoardsApi } from '../../../api/equipment/boards'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { energy, energyOfMonth } from './energy'
import { oee } from './oee'

/**
 * Joins the endpoints of energy and OEE into one subsystem, with the month's electricity as its
 * figure.
 */
export const boards: Subsystem<BoardsApi> = {
  endpoints: joined(energy, oee),
  figures: [energyOfMonth],
}
