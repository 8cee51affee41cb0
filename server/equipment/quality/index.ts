/*
 * Joins the endpoints for inspections and for the board into one subsystem with their tables,
 * demonstration orders and waiting list, and has `inspectFinished` raise an inspection when it
 * hears that goods were received.
 */
import type { QualityApi } from '../../../api/equipment/quality'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { board, samplingTables } from './board'
import { demoInspectionOrders } from './demo'
import { inspectionTables } from './door'
import { inspections, waitingInspections, inspectFinished } from './inspections'

export const quality: Subsystem<QualityApi> = {
  endpoints: joined(inspections, board),
  tables: { inspectionOrders: inspectionTables, samplings: samplingTables },
  demo: { inspectionOrders: demoInspectionOrders },
  waiting: [waitingInspections],
  hears: {
    received: [inspectFinished],
  },
}
