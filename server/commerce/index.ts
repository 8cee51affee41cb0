/*
 * Gathers the commerce modules into one `Subsystem` value; no work is done here. The endpoints are
 * joined into a single set, which the compiler holds against `CommerceApi`, while the tables stay
 * in named groups. Waiting work, reminders and checks are handed over as lists, to be run by
 * whoever holds the value. The public pages are not among the endpoints: `attach` takes a function
 * that sets up its own routes on the Fastify instance.
 */
import type { CommerceApi } from '../../api/commerce'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { branches, branchesTables, branchOrdersDue } from './branches'
import { demoCommerce } from './demo'
import { inquiries, inquiriesTables, waitingInquiries } from './inquiries'
import { leftOpenCheck } from './left-open'
import { operator, operatorTables } from './operator'
import { servePublicPages } from './public'
import { catalogue, catalogueTables } from './shop/catalogue'
import { connections, connectionsTables } from './shop/connections'
import { couponsTables, marketing } from './shop/marketing'
import { shopOrders, shopOrdersTables, waitingOrders } from './shop/orders'
import { shopsTables } from './shop/records'
import { shops } from './shop/shops'
import { tollBills, tollCheck } from './toll-bills'
import { tollWork, tollWorkDue, tollWorkTables } from './toll-work'

export const commerce: Subsystem<CommerceApi> = {
  endpoints: joined(
    shops,
    catalogue,
    shopOrders,
    marketing,
    connections,
    branches,
    tollWork,
    tollBills,
    inquiries,
    operator,
  ),
  tables: {
    shops: shopsTables,
    shopCatalogue: catalogueTables,
    shopOrders: shopOrdersTables,
    shopCoupons: couponsTables,
    shopConnections: connectionsTables,
    branches: branchesTables,
    tollWork: tollWorkTables,
    inquiries: inquiriesTables,
    operator: operatorTables,
  },
  demo: { commerce: demoCommerce },
  waiting: [waitingOrders, waitingInquiries],
  reminders: [branchOrdersDue, tollWorkDue],
  checks: [leftOpenCheck, tollCheck],
  attach: servePublicPages,
}
