/*
 * Joins the request maps of the purchasing areas into one type; the imports are type-only, so
 * nothing runs here.
 */
import type { HubApi } from './hub/hub'
import type { ArrivalsApi, AwaitedApi } from './orders/arrivals'
import type { OrdersApi } from './orders/orders'
import type { QuotationsApi } from './quotations/quotations'
import type { MarketApi } from './market/news'
import type { PaidPricesApi } from './paid-prices'
import type { ReplenishingApi } from '../warehouse/stock'
import type { RequestedApi } from './requested'
import type { VendorsApi } from './vendors'

/**
 * Two parents that give the same key different types fail to compile here.
 */
export interface PurchasingApi
  extends
    ArrivalsApi,
    AwaitedApi,
    HubApi,
    MarketApi,
    OrdersApi,
    PaidPricesApi,
    QuotationsApi,
    ReplenishingApi,
    RequestedApi,
    VendorsApi {}
