/*
 * Joins the request maps for forms and for documents into one.
 */
import type { ApprovalDocumentsApi } from './documents'
import type { ApprovalFormsApi } from './forms'

export interface ApprovalApi extends ApprovalFormsApi, ApprovalDocumentsApi {}
