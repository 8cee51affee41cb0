import type { ApprovalFormsApi } from '../../../api/approval/forms'
import type { Subsystem } from '../../base/subsystem'
import './lists'

export const approvalForms: Subsystem<ApprovalFormsApi> = { endpoints: {} }
