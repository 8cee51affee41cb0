import type { ParkApi } from '../../api/park'
import type { Subsystem } from '../base/subsystem'
import { store, storeTables } from './store'

export const park: Subsystem<ParkApi> = { endpoints: store, tables: storeTables }
