import type { HubApi } from './hub/records'
import type { OrdersApi } from './orders/orders'
import type { QuotationsApi } from './quotations/quotations'
import type { MarketApi } from './market/news'
import type { VendorsApi } from './vendor-forms'

export interface PurchasingApi extends HubApi, MarketApi, OrdersApi, QuotationsApi, VendorsApi {}
