/** Where screens belong, and what links call them. */
import { words } from '../../../api/word-list'
import type { Tab } from '../session/user'
import type { PlainScreen, ScreenName } from './screen-names'

/** What links, and the cards that a company has written, call a screen. */
export const VIEWS: Record<string, PlainScreen> = {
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
  org: 'vOrg',
  orgmgr: 'vOrgMgr',
  account: 'vAccount',
  chatlist: 'vChatList',
  newchat: 'vNewChat',
  todo: 'vTodo',
  accadd: 'vAccAdd',
  inspect: 'vInspect',
  rectify: 'vRectify',
  iplan: 'vInspectPlan',
  ilog: 'vInspectLog',
  tpl: 'vTplMgr',
  fieldops: 'vFieldOps',
}

/** The screens of the five tabs. Going back ends at one of them. */
export const TAB_SCREENS = ['vDashboard', 'vStoreDash', 'vMytask', 'vChatList', 'vTodo', 'vNewChat', 'vMine']

/** The tab of each screen that belongs to one. Any other stands under the tab from which it was opened. */
export const TAB_OF: Partial<Record<ScreenName, Tab>> = {
  vDashboard: 'wk',
  vStoreDash: 'wk',
  vMytask: 'wk',
  vApprovalCenter: 'wk',
  vChatList: 'msg',
  vApprovalChat: 'msg',
  vCallLog: 'msg',
  vLiveLog: 'msg',
  vMeeting: 'msg',
  vMeetNew: 'msg',
  vVisitorApprove: 'msg',
  vTodo: 'todo',
  vNewChat: 'addr',
  vMine: 'mine',
  vAgent: 'mine',
  vFinAssets: 'mine',
  vFinReport: 'mine',
}

/** These take the whole page: the bottom bar makes room for them. */
export const FULL_SCREEN = new Set<string>(
  words(
    'renderChat vAbout vApprHistory vApprovalCenter vApprovalDash vApprPerm vApprSettings vCall vCorpChat',
    'vDeptContacts vDocDetail vDocTrace vFlowChartByType vFlowConfig vFlowDesign vFlowDiff vFlowHistory',
    'vFlowInfo vFlowStats vFreeDoc vFriendChat vMemberDetail vMemberEdit vLive vNewDoc vNewDocForm vNodeEdit',
  ) satisfies ScreenName[],
)

/** These belong to no tab: while one is shown, the bars highlight nothing. */
export const WITHOUT_TAB = new Set<string>(
  words(
    'openCustomers openEmp openOrder vAccAdd vAccount vAging vArchive vAttStat vBackup vCustomerDetail',
    'vCustomerEdit vCustomerNew vDeptContacts vDeptHeadSet vDevices vFinInvoices vFlowConfig vInspect',
    'vInspectLog vInspectPlan vInvNew vInvoices vLeaveApprove vLineDetail vLineEdit vLineNew vLines',
    'vMyPayslip vOrg vOrgMgr vPayNew vPickBOM vPlanUsers vPoNew vPoQC vPriceCompare vProfit vPurchases',
    'vQCTrend vQuoNew vQuotation vQuote vRecon vRectify vReturnDeal vSalary vSales vSalesPerf vShipNew',
    'vTplMgr vTransfer vVendorDetail vVendorEdit vVendorNew vVendorRating vVendors vWorkOrders',
  ) satisfies ScreenName[],
)
