/** The columns in which tables hold JSON, with the type of what they hold. For the rows of lists, `Lists` says it. */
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
import type { StandardOperation } from '../../api/production/structure/operation-library'
import type { RoutingStep } from '../../api/production/structure/routings'
import type { Order } from '../../api/purchasing/hub/records'
import type { Review } from '../../api/sales/customers/reviews'
import type { Device } from '../../api/shell/session'
import type { VendorDetails } from '../../api/warehouse/vendors'
import type { Card, Layout } from '../../api/workbench/workbench'
import type { StoredDocument } from '../../api/approval/documents/record'
import type { Subject } from '../base/corrections'
import type { Settings as ShopSettings } from '../commerce/shop/records'
import type { OrderLine as ShopOrderLine } from '../../api/commerce/shop/orders'
import type { KeptSlip } from '../hr/pay/kept'
import type { StoredRoom } from '../meetings/centre/rooms'
import type { Details as MeetingDetails } from '../meetings/centre/session-records'
import type { Settings as OfficeSettings } from '../outside/office/driver'
import type { Pay } from '../production/work-done/wages'
import type { WorkMoves } from '../production/work-done/work-moves'
import type { Reckoned as StoredPlan } from '../sales/orders/materials/mrp'

/** Only the compiler ever asks for the value. */
const as = <Data>() => null! as Data

/**
 * Each key is a table and its column, and the type beside it is what a reader of that JSON gets.
 * At run time every value here is null, so a wrong type goes unnoticed unless the compiler finds a
 * conflict: change an entry together with the code that writes the column. `Partial` marks JSON in
 * which fields may be missing, so readers need a fallback, and `Omit` marks a field that the JSON
 * doesn't hold. Where one column repeats a part of another, as `approval_contents.vals` does, its
 * type is taken from the whole, so the two can't drift apart. The last key names no column.
 */
export const JSON_COLUMNS = {
  'announcements.data': as<Announcement>(),
  'approval_contents.data': as<StoredDocument>(),
  'approval_contents.vals': as<StoredDocument['vals']>(),
  'audit_log.about': as<Subject>(),
  'chat_messages.more': as<MessageMore>(),
  'companies.profile': as<Partial<CompanyProfile>>(),
  'contract_reviews.data': as<Review>(),
  'departments.heads': as<Who[]>(),
  'departments.posts': as<string[]>(),
  'desktop_tickets.device': as<Partial<Device>>(),
  'ding_approvals.copies': as<Record<string, string>>(),
  'ding_approvals.data': as<DingApproval>(),
  'ding_punches.data': as<DingPunch>(),
  'employees.data': as<Employee>(),
  'factory_nodes.data': as<{ name: string } & Partial<FactoryOperation & Pick<Factory, 'addr' | 'remark'>>>(),
  'field_records.data': as<FieldRecord>(),
  'fin_invoices.data': as<Omit<FinanceInvoice, 'expense_id'>>(),
  'fin_vouchers.names': as<Record<string, string | number>>(),
  'fire_channels.receivers': as<number[]>(),
  'former_prices.priced': as<(Omit<RoutingStep, 'ins'> | StandardOperation)[]>(),
  'hub_orders.data': as<Order>(),
  'material_plans.data': as<StoredPlan>(),
  'meet_rooms.data': as<StoredRoom>(),
  'meet_sessions.data': as<MeetingDetails>(),
  'office_devices.state': as<DeviceState>(),
  'office_settings.settings': as<Partial<OfficeSettings>>(),
  'office_scenes.actions': as<Control[]>(),
  'payslips.data': as<KeptSlip>(),
  'pick_requests.data': as<PickRequest>(),
  'posts.data': as<PostContent>(),
  'prod_reports.pay': as<Pay>(),
  'provider_leads.data': as<Record<string, string>>(),
  'providers.data': as<Omit<ProviderApplication, 'license_img'>>(),
  'roles.perms': as<Permission[]>(),
  'shifts.data': as<Shift>(),
  'shop_orders.lines': as<ShopOrderLine[]>(),
  'shops.settings': as<Partial<ShopSettings>>(),
  'work_logs.data': as<WorkLog>(),
  'work_moves.data': as<WorkMoves>(),
  'workbenches.cards': as<Card[]>(),
  'workbenches.layout': as<Layout | null>(),
  /** Only a reply may lack what prices hide: what is stored is whole. */
  vendors: as<VendorDetails>(),
}
