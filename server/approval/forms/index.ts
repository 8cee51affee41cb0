/*
 * Joins the endpoints of templates, publishing, flows and rights into one subsystem, which also
 * answers postsAsked with the posts in flows and hands personLeaves to flowDuty.
 */
import type { ApprovalFormsApi } from '../../../api/approval/forms'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { flowDuty, flows } from './flows'
import { publishing } from './publishing'
import { rights } from './rights'
import { templates } from './templates'
import { postsInFlows } from './lists'

export const approvalForms: Subsystem<ApprovalFormsApi> = {
  endpoints: joined(templates, publishing, flows, rights),
  hears: {
    postsAsked: [postsInFlows],
    personLeaves: [flowDuty],
  },
}
