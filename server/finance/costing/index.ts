/*
 * Joins the settings, sheets, work costs and segments of costing into one subsystem with its
 * check. When an inspection is heard a segment is released, and one taken back is handled
 * likewise.
 */
import type { CostingApi } from '../../../api/finance/costing'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { costingChecks } from './checks'
import { settings } from './config'
import { segments, releaseSegment, takeBackSegment } from './segments'
import { sheets } from './sheets'
import { workCosts } from './work-costs'

export const costing: Subsystem<CostingApi> = {
  endpoints: joined(settings, sheets, workCosts, segments),
  checks: [costingChecks],
  hears: {
    inspected: [releaseSegment],
    segmentTakenBack: [takeBackSegment],
  },
}
