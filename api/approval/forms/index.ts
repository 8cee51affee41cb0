/*
 * Joins the request maps for templates and for flows into one type.
 */
import type { FlowsApi } from './flows'
import type { TemplatesApi } from './templates'

export interface ApprovalFormsApi extends TemplatesApi, FlowsApi {}
