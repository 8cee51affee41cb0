import type { HubApi } from './hub/records'
import type { OrdersApi } from './legacy/orders'
import type { QuotationsApi } from './legacy/quotations'
import type { MarketApi } from './market/news'
import type { VendorsApi } from './vendor-forms'

export interface PurchasingApi extends HubApi, MarketApi, OrdersApi, QuotationsApi, VendorsApi {}
