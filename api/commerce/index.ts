/*
 * Joins the request maps of the commerce topics into one type, which `Api` extends in turn. Where
 * two topics declare the same key, its types must be identical, or the compiler refuses.
 */
import type { BranchesApi } from './branches'
import type { ConnectionsApi } from './connections'
import type { InquiriesApi } from './inquiries'
import type { OperatorApi } from './operator'
import type { CatalogueApi } from './shop/catalogue'
import type { MarketingApi } from './shop/marketing'
import type { ShopOrdersApi } from './shop/orders'
import type { ShopsApi } from './shop/shops'
import type { TollWorkApi } from './toll-work'

export interface CommerceApi
  extends
    ShopsApi,
    CatalogueApi,
    ShopOrdersApi,
    MarketingApi,
    ConnectionsApi,
    BranchesApi,
    TollWorkApi,
    InquiriesApi,
    OperatorApi {}
