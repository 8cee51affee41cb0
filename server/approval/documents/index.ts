import type { ApprovalDocumentsApi } from '../../../api/approval/documents'
import type { Subsystem } from '../../base/subsystem'

export const approvalDocuments: Subsystem<ApprovalDocumentsApi> = { endpoints: {} }
