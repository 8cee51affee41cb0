/** The figures of the efficiency dashboard. The back end counts them over the documents that the caller may see. */
import type { ApprovalDocument } from './record'

export interface DashboardApi {
  /** `?scope=mine` counts only what the caller has filed. */
  'GET /approval/dashboard': { data: Dashboard }
}

export interface Dashboard {
  documents: number
  submitters: number
  pending: number
  passed: number
  rejected: number
  overdue: number
  soon: number
  /** The mean hours of a document, and of a single decision. */
  hours: number
  nodeHours: number
  /** The most urgent of the documents that are overdue, and of those that nearly are. */
  overdueDocs: Waiting[]
  soonDocs: Waiting[]
  types: Share[]
  depts: Share[]
  approvers: (Share & { passed: number; hours: number })[]
  /** The newest documents that were urged, and how many there are in all. */
  urgedDocs: Pick<ApprovalDocument, 'no' | 'type' | 'urges'>[]
  urged: number
}

export type Waiting = Pick<ApprovalDocument, 'no' | 'type' | 'by' | 'st' | 'hours' | 'limit' | 'urges'>

export interface Share {
  name: string
  count: number
}
