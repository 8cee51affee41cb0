import type { ApprovalFormsApi } from '../../../api/approval/forms'
import type { Subsystem } from '../../base/subsystem'

export const approvalForms: Subsystem<ApprovalFormsApi> = { endpoints: {} }
