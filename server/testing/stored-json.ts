/** Lets the compiler say whether stored JSON still fits the types by which today's code reads it. */
import type { Announcement } from '../../api/messaging/announcements'
import type { PostContent } from '../../api/messaging/community'
import type { WorkLog } from '../../api/messaging/work-logs'
import type { CompanyProfile } from '../../api/enterprise/profiles'
import type { FinanceInvoice } from '../../api/finance/ledger/invoices'
import type { DingApproval, DingPunch } from '../../api/enterprise/dingtalk'
import type { Application as ProviderApplication } from '../../api/enterprise/providers'
import type { MessageMore } from '../../api/messaging/chats'
import type { Permission } from '../../api/modules'
import type { Employee } from '../../api/org/people'
import type { Who } from '../../api/org/who'
import type { Control, DeviceState } from '../../api/park/office'
import type { FieldRecord } from '../../api/production/floor/field-records'
import type { PickRequest } from '../../api/production/floor/picks'
import type { Shift } from '../../api/production/floor/shifts'
import type { Factory, FactoryOperation } from '../../api/production/structure/factories'
import type { Order } from '../../api/purchasing/hub/records'
import type { Review } from '../../api/sales/customers/reviews'
import type { Device } from '../../api/shell/session'
import type { Card, Layout } from '../../api/workbench/workbench'
import type { Stored as StoredDocument } from '../approval/documents/store'
import type { Database } from '../base/database'
import type { Settings as ShopSettings } from '../commerce/shop/records'
import type { OrderLine as ShopOrderLine } from '../commerce/shop/orders'
import type { KeptSlip } from '../hr/pay/kept'
import type { StoredRoom } from '../meetings/centre/rooms'
import type { Details as MeetingDetails } from '../meetings/centre/session-records'
import type { Pay } from '../production/wages'
import type { Reckoned as StoredPlan } from '../sales/orders/mrp'
import { type Typed, unfitting } from './typed-json'

/**
 * What the tables hold as JSON. The rows of lists have their types in `Lists`.
 * @public The code that `unfitting` writes reads it.
 */
export interface StoredJson {
  'announcements.data': Announcement
  'approval_contents.data': StoredDocument
  'approval_contents.vals': StoredDocument['vals']
  'chat_messages.more': MessageMore
  'companies.profile': Partial<CompanyProfile>
  'contract_reviews.data': Review
  'departments.heads': Who[]
  'departments.posts': string[]
  'desktop_tickets.device': Partial<Device>
  'ding_approvals.copies': Record<string, string>
  'ding_approvals.data': DingApproval
  'ding_punches.data': DingPunch
  'employees.data': Employee
  'factory_nodes.data': { name: string } & Partial<FactoryOperation & Pick<Factory, 'addr' | 'remark'>>
  'field_records.data': FieldRecord
  'fin_invoices.data': Omit<FinanceInvoice, 'expense_id'>
  'fin_vouchers.names': Record<string, string | number>
  'fire_channels.receivers': number[]
  'hub_orders.data': Order
  'material_plans.data': StoredPlan
  'meet_rooms.data': StoredRoom
  'meet_sessions.data': MeetingDetails
  'office_devices.state': DeviceState
  'office_scenes.actions': Control[]
  'payslips.data': KeptSlip
  'pick_requests.data': PickRequest
  'posts.data': PostContent
  'prod_reports.pay': Pay
  'provider_leads.data': Record<string, string>
  'providers.data': Omit<ProviderApplication, 'license_img'>
  'roles.perms': Permission[]
  'shifts.data': Shift
  'shop_orders.lines': ShopOrderLine[]
  'shops.settings': Partial<ShopSettings>
  'work_logs.data': WorkLog
  'workbenches.cards': Card[]
  'workbenches.layout': Layout | null
}

/**
 * What a SQLite database holds as JSON that doesn't fit, such as "chainOrders: Property 'colour' is missing in older rows
 * but required in type 'ChainOrder'".
 */
export async function misfits({ sql }: Database) {
  const rowsOf = (table: string) => {
    const text = [`select * from ${table}`]
    return sql<Record<string, unknown>>(Object.assign(text, { raw: text }))
  }
  const stored: Typed[] = []
  for (const { name } of await sql<{ name: string }>`select name from sqlite_schema where type = 'table'`)
    for (const row of await rowsOf(name))
      for (const [column, json] of Object.entries(row)) {
        if (typeof json !== 'string' || !isJson(json)) continue
        const place = name === 'list_rows' ? String(row.list) : `${name}.${column}`
        stored.push({ place, type: `(Lists & StoredJson)['${place}']`, json })
      }
  return unfitting(stored, 'older rows')
}

function isJson(text: string) {
  if (!/^[{[]/.test(text)) return false
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
