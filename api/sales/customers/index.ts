/*
 * Merges the customer side's route maps into one interface by extension, adding no routes itself.
 */
import type { ArchiveApi } from './archive'
import type { ContractsApi, NodesApi } from './contracts'
import type { CrmApi } from './crm'
import type { PipelineApi } from './pipeline'
import type { ReviewsApi } from './reviews'

export interface CustomersApi extends ArchiveApi, ContractsApi, CrmApi, NodesApi, PipelineApi, ReviewsApi {}
