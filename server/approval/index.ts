/** Forms with their flows, and the documents that are filed from them. */
import type { ApprovalApi } from '../../api/approval'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { approvalDocuments } from './documents'
import { nobodyDecidesAlone } from './documents/own-papers'
import { approvalForms } from './forms'
import './links'
import { linkFlows } from './old-links'

export const approval: Subsystem<ApprovalApi> = joinedTopics(approvalForms, approvalDocuments, {
  endpoints: {},
  upgrades: { linkPartners: linkFlows, nobodyDecidesAlone },
})
