/** Forms with their flows, and the documents that are filed from them. */
import type { ApprovalApi } from '../../api/approval'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { approvalDocuments } from './documents'
import { approvalForms } from './forms'
import { moveForms, renameInForms } from './links'

export const approval: Subsystem<ApprovalApi> = joinedTopics(approvalForms, approvalDocuments, {
  endpoints: {},
  hears: {
    departmentsJoined: [moveForms],
    postRenamed: [renameInForms],
  },
})
