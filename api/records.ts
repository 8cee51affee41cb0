/** What each of a company's lists holds. */
import type { Snapshot } from './approval/forms/flows'
import type { ApprovalRights, Flow, Template } from './approval/model'
import type { MachineDay, MeterReading } from './equipment/boards'
import type {
  Device,
  KnownFault,
  LifeEvent,
  Maintenance,
  MaintenancePlan,
  PointCheck,
  Repair,
  Spare,
  SpareUse,
} from './equipment/devices/records'
import type { PatrolForm, PatrolLine, PatrolPoint, PatrolTask, Rectification } from './equipment/patrols'
import type { CostConfig } from './finance/costing/choices'
import type { CostLine, Step } from './finance/costing/config'
import type { SegmentReport } from './finance/costing/segments'
import type { CostSheet } from './finance/costing/sheets'
import type { CostDetail, WorkCost } from './finance/costing/work-costs'
import type {
  AlertSetting,
  BudgetChange,
  BudgetRequest,
  Carry,
  ExpenseItem,
  Placed,
  StoredBudget,
} from './finance/expenses/budgets'
import type { AssetRecord } from './finance/ledger/assets'
import type { AssessType, Assessment } from './hr/assessments'
import type { AttGroup } from './hr/attendance'
import type { Figures } from './hr/pay-rules'
import type { Calculation, PayChange } from './hr/payroll'
import type { FieldPunch, FixCard } from './hr/punch-requests'
import type { Leave, LentFile, Overtime, OvertimeExchange, Totals, Transfer } from './hr/requests'
import type { Shift } from './hr/roster'
import type { Stamps } from './lists'
import type { AnnouncementTemplate } from './messaging/announcements'
import type { Section } from './messaging/community'
import type { LogField } from './messaging/work-logs'
import type { Duty, HeldMaterial } from './production/floor/shifts'
import type { StepDispatch } from './production/floor/step-dispatches'
import type { Assembly, SemiOutput } from './production/materials/assembly/line-side'
import type { AssemblyReport, AssemblyRouting } from './production/materials/assembly/routings'
import type { SemiGood } from './production/materials/recipes/costs'
import type { Downtime, StepState } from './production/materials/running/lines'
import type { ConsumablePick } from './production/materials/usage/consumables'
import type { Lot } from './production/materials/usage/lots'
import type { UsageAudit } from './production/materials/usage/usage'
import type { MaterialPick, WorkOrder } from './production/orders/work-orders'
import type { Line, LineDispatch, Workshop } from './production/structure/lines'
import type { PlatePlan } from './production/structure/plate-plans'
import type { ProcessLog } from './production/structure/process-logs'
import type { Routing } from './production/structure/routings'
import type { InboundNote, Payment, Prepayment, Receipt } from './purchasing/hub/records'
import type { Inspection, PurchaseReturn } from './purchasing/orders/arrivals'
import type { Purchase } from './purchasing/orders/orders'
import type { RequestedPurchase } from './purchasing/requested'
import type { PriceBookEntry, Quotation } from './purchasing/quotations/quotations'
import type { Follow, Product, Visit } from './sales/customers/archive'
import type { Contract, ContractNode } from './sales/customers/contracts'
import type { Contact } from './sales/customers/crm'
import type { Customer, Supplier } from './sales/customers/parties'
import type { Lead, Opportunity } from './sales/customers/pipeline'
import type { ReviewFlow } from './sales/customers/reviews'
import type { ChainOrder, ChainWorkOrder } from './sales/orders/chain'
import type { Invoice, Payment as DeskPayment, Shipment } from './sales/orders/desk'
import type { BillLine } from './sales/orders/mrp'
import type { SalesOrder } from './sales/orders/orders'
import type { Quote } from './sales/orders/quotes'
import type { StockCount } from './warehouse/counts'
import type { Carrier, LogisticsOrder } from './warehouse/logistics'
import type { Material } from './warehouse/materials'
import type { StockRow, Warehouse } from './warehouse/stock'
import type { StockTransfer } from './warehouse/transfers'
import type { Vendor } from './warehouse/vendors'
import type { Weight } from './warehouse/weights'

export interface Lists {
  flowHistory: Snapshot
  templates: Template
  approvalRights: ApprovalRights
  flows: Flow
  meterReadings: MeterReading
  machineDays: MachineDay
  devices: Device
  /** Read by `windowOf`: `of` is the device. */
  deviceChecks: PointCheck
  /** Read by `windowOf`: `of` is the device. */
  deviceEvents: LifeEvent
  repairs: Repair
  spares: Spare
  spareUses: SpareUse
  maintenancePlans: MaintenancePlan
  maintenanceLog: Maintenance
  faultKnowledge: KnownFault
  inspect: PatrolTask
  patrolPoints: PatrolPoint
  patrolForms: PatrolForm
  patrolLog: PatrolLine
  rectifications: Rectification
  /** Each of the two has one row at most. */
  costConfig: Omit<CostConfig, 'energy_price'> & { id: number }
  costLine: CostLine & { id: number }
  /** Made by a work order's first report. It keeps the line's steps as they were then. */
  segmentRuns: { wo_no: string; steps: Step[]; reports: SegmentReport[] }
  /** One for a product in a month. `summed` marks those that came from the work orders. */
  costSheets: CostSheet & { key: string; summed?: boolean }
  /**
   * The result of the last recalculation. `ended` is the last month in which pieces were reported, `settled` the one whose
   * sheet took the finished work order, and `summed` the one in which somebody summed that sheet up. `direct` is what
   * production then named for its material and operations.
   */
  workCosts: WorkCost & {
    detail: CostDetail
    settled?: string
    summed?: string
    ended?: string
    direct?: number
  }
  expenseItems: ExpenseItem
  budgets: StoredBudget
  budgetLog: BudgetChange & Placed
  budgetCarries: Carry & { itemId: number }
  budgetRequests: BudgetRequest & Placed
  budgetAlert: AlertSetting & { id: 1 }
  fixedAssets: AssetRecord
  assess: Assessment
  assessTypes: AssessType
  attGroups: AttGroup
  /** Without `deptId`, of all departments. With `emp`, not of a whole one, but of that employee and whoever else has figures. */
  salaryCalcs: Calculation & { deptId?: number; emp?: string; figures: Record<string, Figures> }
  payLog: PayChange
  fieldPunches: FieldPunch
  fixCards: FixCard
  leaves: Leave
  overtime: Overtime
  transfers: Transfer
  leaveQuota: Totals & { id: 'quota' }
  otExchanges: OvertimeExchange
  archives: LentFile
  shifts: Shift
  annTemplates: AnnouncementTemplate
  commSections: Section
  workLogFields: LogField
  onDuty: Duty
  heldMaterial: HeldMaterial
  /** For `windowOf`, `of` is "未完成" or "已完成". */
  stepDispatches: StepDispatch
  /** Read by `windowOf`: `of` is the work order's number, `during` goes by the date. */
  semiLogs: SemiOutput
  /** Read by `windowOf`, like the output. */
  assemblies: Assembly
  /** Of two routings of one good, the older is used. */
  assemblyRoutings: AssemblyRouting
  assemblyReports: AssemblyReport
  /** Also the register in which the code of a semi-finished good is found by its name. */
  semiCosts: SemiGood
  /** A step without a row is idle. */
  stepStates: StepState
  downtime: Downtime
  /** Read by `windowOf`. */
  consumablePicks: ConsumablePick
  /** Only the demonstration's. */
  lots: Omit<Lot, 'id'>
  usageAudits: UsageAudit
  /** For `windowOf`, `of` is the status and `during` goes by the time of the dispatch. */
  workOrders: WorkOrder
  /** Read by `windowOf`: `of` is the work order's number. */
  picks: MaterialPick
  workshops: Workshop
  lines: Line
  lineDispatches: LineDispatch
  platePlans: PlatePlan
  /** Read by `windowOf`: `of` is the work order, `during` goes by the date. */
  procLogs: ProcessLog
  routings: Routing
  goodsReceipts: Receipt
  inboundNotes: InboundNote
  supplierPayments: Payment
  prepayments: Prepayment
  purchaseReturns: PurchaseReturn
  arrivalInspections: Inspection
  purchases: Purchase
  requestedPurchases: RequestedPurchase
  supplierQuotations: Quotation
  priceBook: PriceBookEntry
  partyVisits: Visit
  customerFollows: Follow
  partyProducts: Product
  contracts: Contract
  contractNodes: ContractNode
  customerContacts: Contact
  customers: Customer
  suppliers: Supplier
  leads: Lead
  opportunities: Opportunity
  reviewFlow: ReviewFlow & { key: 'flow' }
  chainOrders: ChainOrder
  chainWorkOrders: ChainWorkOrder
  shipments: Shipment
  payments: DeskPayment
  salesInvoices: Invoice
  productBills: BillLine & { id: number }
  orders: SalesOrder
  quotes: Quote
  counts: StockCount
  carriers: Carrier
  logiOrders: LogisticsOrder
  materials: Material
  stock: StockRow
  warehouses: Warehouse
  stockTransfers: StockTransfer
  vendors: Vendor
  weights: Weight
}

export type ListName = keyof Lists
/** A row as the back end keeps it. */
export type Stored<Name extends ListName> = Lists[Name] & Stamps
