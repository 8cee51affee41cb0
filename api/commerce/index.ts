import type { BranchesApi } from './branches'
import type { ConnectionsApi } from './connections'
import type { InquiriesApi } from './inquiries'
import type { OperatorApi } from './operator'
import type { CatalogueApi, MarketingApi, ShopOrdersApi, ShopsApi } from './shop'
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
