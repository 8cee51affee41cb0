/*
 * Joins the routes of customers and sales orders into one type.
 */
import type { CustomersApi } from './customers'
import type { SalesOrdersApi } from './orders'

export interface SalesApi extends CustomersApi, SalesOrdersApi {}
