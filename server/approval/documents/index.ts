import type { ApprovalDocumentsApi } from '../../../api/approval/documents'
import type { Subsystem } from '../../base/subsystem'
import { documentsTables } from './store'

export const approvalDocuments: Subsystem<ApprovalDocumentsApi> = {
  endpoints: {},
  tables: { approvalDocuments: documentsTables },
}
