/*
 * Joins the separate route maps of selling into one type, so callers look up any path there.
 */
import type { ChainApi } from './chain'
import type { DeskApi } from './desk'
import type { PlansApi } from './mrp'
import type { OrdersApi } from './orders'
import type { QuotesApi } from './quotes'
import type { ReceivablesApi } from './receivables'

export interface SalesOrdersApi extends OrdersApi, QuotesApi, DeskApi, ChainApi, ReceivablesApi, PlansApi {}
