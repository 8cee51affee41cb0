/** The keys under which the system's own places are known: deep links, the assistant and `nav` open them by key. */
import type { ScreenName } from './screen-names'

export const VIEWS = {
  dashboard: 'vDashboard',
  execdash: 'vExecDash',
  erp: 'vErp',
  mes: 'vMes',
  wms: 'vWms',
  stock: 'vStock',
  park: 'vPark',
  parkcam: 'vParkCam',
  fire: 'vParkFire',
  home: 'vHome',
  mytask: 'vMytask',
  report: 'vReport',
  hr: 'vHr',
  att: 'vAtt',
  attstat: 'vAttStat',
  quotelist: 'vQuoteList',
  leave: 'vLeave',
  leaveappr: 'vLeaveApprove',
  transfer: 'vTransfer',
  archive: 'vArchive',
  ot: 'vOvertime',
  salary: 'vSalary',
  flow: 'vFlowConfig',
  appr: 'vApprovalCenter',
  doctrace: 'vDocTrace',
  org: 'vOrg',
  orgmgr: 'vOrgMgr',
  account: 'vAccount',
  chatlist: 'vChatList',
  newchat: 'vNewChat',
  members: 'vMembers',
  todo: 'vTodo',
  flowinfo: 'vFlowInfo',
  accadd: 'vAccAdd',
  deptc: 'vDeptContacts',
  inspect: 'vInspect',
  rectify: 'vRectify',
  iplan: 'vInspectPlan',
  ilog: 'vInspectLog',
  planedit: 'vPlanEdit',
  tpl: 'vTplMgr',
  fieldops: 'vFieldOps',
} satisfies Record<string, ScreenName>

/** Keys that `nav` knows and deep links don't. */
export const INNER_VIEWS = {
  quote: 'vQuote',
  cus: 'openCustomers',
  costctr: 'vContractsHub',
  ctrdue: 'vContractsDue',
  ctrrevlist: 'vCtrReviewList',
  cost: 'vCost',
  items: 'vItems',
  breq: 'vBudgetReq',
  purchase: 'vPurchase',
  invledger: 'vInvoiceLedger',
  officeassets: 'vOfficeAssets',
  logi: 'vLogiHome',
  oem: 'vOEM',
  store: 'vStore',
  storedev: 'vStoreDev',
  storecam: 'vStoreCam',
  tuyaguide: 'vTuyaGuide',
  meet: 'vMeet',
  ann: 'vAnnList',
  invite: 'vInvitePage',
  dev: 'vDevices',
  maint: 'vMaintPlans',
} satisfies Record<string, ScreenName>

/** The screens of the five tabs. Going back ends at one of them. */
export const TAB_SCREENS = ['vDashboard', 'vStoreDash', 'vMytask', 'vChatList', 'vTodo', 'vNewChat', 'vMine']

/** Screens of one record: opened by their key alone, they have nothing to show. */
export const NEED_A_RECORD = ['vDocTrace', 'vFlowInfo', 'vMembers', 'vDeptContacts', 'vPlanEdit']

/** Views that take the whole page: the bottom bar makes room for them. */
export const FULL_SCREEN = new Set(
  (
    'appr apprset chat deptc doctrace flow flowinfo vAbout vApprHistory vApprPerm vApprSettings vApprovalDash vDocDetail ' +
    'vFlowChartByType vFlowDesign vFlowDiff vFlowHistory vFlowStats vFreeDoc vFriendChat vMemberDetail vMemberEdit ' +
    'vNewDoc vNewDocForm vNodeEdit'
  ).split(' '),
)

/** Views that belong to no tab: while one is shown, the bars highlight nothing. */
export const WITHOUT_TAB = new Set(
  (
    'accadd account archive attstat cus deptc dev flow ilog inspect iplan leaveappr org orgmgr quote rectify salary tpl ' +
    'transfer openEmp openOrder vAging vBackup vCustomerDetail vCustomerEdit vCustomerNew vFinInvoices vInvNew vInvoices ' +
    'vLineDetail vLineEdit vLineNew vLines vPayNew vPickBOM vPoNew vPoQC vPriceCompare vProfit vPurchases vQCTrend ' +
    'vQuoNew vQuotation vRecon vReturnDeal vSales vSalesPerf vShipNew vVendorDetail vVendorEdit vVendorNew ' +
    'vVendorRating vVendors vWorkOrders'
  ).split(' '),
)
