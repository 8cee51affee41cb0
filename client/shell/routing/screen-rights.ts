/*
 * Decides which right a user must hold for a screen, and what happens to whoever lacks it. Two
 * lists pair a right with screen names and are turned round once, on load, into a lookup by
 * screen. Routing asks `mayOpen` before it offers a way to a screen, and again on opening. If that
 * refuses, `explainsItself` settles whether the screen is loaded all the same or a lock is drawn,
 * worded from `rightFor`. The list a screen stands in therefore matters as much as its right.
 */
import { SEES_BUDGETS } from '../../../api/finance/expenses/duties'
import { INVITING } from '../../../api/org/hr-rights'
import { type Right, RUNS_COMPANY } from '../../../api/rights'
import { SEES_CHAIN_WORK, SEES_INVOICES } from '../../../api/sales/orders/duties'
import { SEES_BATCHES, SEES_TRANSPORT } from '../../../api/warehouse/duties'
import { words } from '../../../api/word-list'
import { may } from '../session/user'
import type { ScreenName } from './screen-names'

/** What a screen asks of whoever opens it: tiles, links and the assistant lead only those there who have it. */
const NEEDS: [right: Right, screens: ScreenName[]][] = [
  ['chat.view', words('vCommPost')],
  ['crm.view', words('vCRM vCrmCustomers vPortal')],
  ['device.edit', words('vEquipNew')],
  ['device.view', words('vFaultKB vMaintStats vOEELegacy vRepairStats vSpares')],
  ['erp.view', words('openCustomers vAging vErp vInvNew vQuoteList vRecon vSales vSalesPerf')],
  [
    'fin.view',
    words('vAR vCostCfg vCostSheet vFinAssets vFinHealth vFinInvoices vFinReport vInitWiz vInvoiceLedger'),
  ],
  [
    'hr.view',
    words(
      'vArchive vAssessNew vAttGroup vAttStat vAttendBoard vHr vHrRisk vKRules vKTypeNew vPayBatch vSalaryCalc',
    ),
  ],
  [
    'mes.view',
    words(
      'vAsmLine vAsmNew vAsmReport vAsmSetup vBoard vBoardTV vDieCutTrack vDowntime vEnergyBoard vFactories',
      'vFgCost vFieldOps vGantt vGoldReport vHourWarn vIndRouting vLineDispatch vLineNew vLineSetup vLineWork',
      'vLines vLnEdit vMatAlert vMatAudit vMatPick vMatSpecEdit vMes vPersonBoard vProcLogs vQrBatch vRouting',
      'vRoutingNew vRtEdit vSemiCost vSemiIn vSemiLedger vShiftLedger vStepBoard vStepDispatch vStepOvertime',
      'vTrace vWorkOrders vWsEdit',
    ),
  ],
  ['notice.edit', words('vAnnTpl')],
  ['oem.view', words('vOEM')],
  ['office.edit', words('vOfficeAssets vTuyaGuide')],
  ['park.view', words('vAccess vPark vParkCam vStoreCam')],
  ['qc.view', words('vAIQC vQCInsp')],
  ['report.view', words('vReportHome vReports')],
  ['shop.view', words('vShop vShopPlat vStoreDash')],
  ['store.view', words('vStore vStoreCost vStoreStock')],
  [
    'wms.view',
    words(
      'vLotExpiry vMatHome vMatNew vMaterials vPickAdmin vPoNew vPurchases vQCTrend vQuoNew vReplenish',
      'vRfqHome vStockTurn vWInOut vWMove vWarehouses vWhCheck vWhDetail vWms',
    ),
  ],
  [RUNS_COMPANY, words('vAiLearn vCtrFlowSet vDecisions vDingApproval vDingAttendance vISV vReleases')],
  [SEES_BATCHES, words('vInvBatch')],
  [SEES_CHAIN_WORK, words('vChain')],
  [SEES_INVOICES, words('vInvoices')],
  [SEES_TRANSPORT, words('vLogiHome vLogiOrders')],
  [{ module: 'wms', prices: true }, words('vPriceCompare')],
  [{ module: ['device', 'mes'] }, words('vEnergy vOEE')],
  [{ module: ['fin', 'report'] }, words('vExpenseStat')],
  [{ module: ['mes', 'erp', 'wms'] }, words('vMRP')],
  [SEES_BUDGETS, words('vBudgetReq vItems')],
  [{ role: 'manager', module: 'inspect' }, words('vInspectLog vInspectPlan vTplMgr')],
  [{ role: 'manager', module: 'notice', edit: true }, words('vAnnStats')],
]

/** These open all the same, and say in words of their own what they take. */
const EXPLAINING: typeof NEEDS = [
  ['prices', words('vPurchase vQuotation vSupAccount')],
  [{ module: 'wms', prices: true }, words('vVendors')],
  ['chat.view', words('vCommunity vCorpChats')],
  [RUNS_COMPANY, words('vAccAdd vAccount vAcctNew vCompanySet vEnterpriseSet')],
  [INVITING, words('vInvitePage')],
  [{ role: 'admin', module: 'dashboard' }, words('vExecDash')],
]

/**
 * Each row is spread into one pair per screen, so `['qc.view', words('vAIQC vQCInsp')]` gives
 * `vAIQC` and `vQCInsp` an entry each, both with `qc.view`. A screen holds one right only: were it
 * named twice, the later row would win, and those of `EXPLAINING` come last.
 */
const RIGHTS = new Map(
  [...NEEDS, ...EXPLAINING].flatMap(([right, screens]) => screens.map((screen) => [screen, right])),
)

/**
 * A screen in neither list gets `everyone`, so one that takes a right has to be entered above;
 * leaving it out raises no error here.
 */
export const rightFor = (screen: ScreenName): Right => RIGHTS.get(screen) ?? 'everyone'

/**
 * Looks only at the list, not at the user. Without its right, `vVendors` gets no button from `to`,
 * yet `open` still loads it and lets it speak for itself; `vCRM` is false here, so `open` draws
 * the lock without loading its module.
 */
export const explainsItself = (screen: ScreenName) =>
  EXPLAINING.some(([, screens]) => screens.includes(screen))

/** Whether a way to this screen is worth drawing. */
export const mayOpen = (screen: ScreenName) => may(rightFor(screen))
