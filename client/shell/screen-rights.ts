/*
 * Turns two tables of rights and screens into one lookup from a screen to the right it takes. A
 * row names its right first and then the screens that take it. `mayOpen` looks the right up
 * through `rightFor` and puts it to `may` on each call, so no outcome is kept here. Screens that
 * explain themselves share the lookup, and `explainsItself` tells them from the rest. The lookup
 * is built once, when the module loads.
 */
import { SEES_BUDGETS } from '../../api/finance/expenses/duties'
import { INVITING } from '../../api/org/duties'
import { type Right, RUNS_COMPANY } from '../../api/rights'
import { SEES_CHAIN_WORK, SEES_INVOICES } from '../../api/sales/orders/duties'
import { SEES_BATCHES } from '../../api/warehouse/duties'
import { may } from './may'
import type { ScreenName } from './routing'

/** What a screen asks of whoever opens it: tiles, links and the assistant lead only those there who have it. */
const NEEDS: [right: Right, ...screens: ScreenName[]][] = [
  ['chat.view', 'vCommPost'],
  ['crm.view', 'vCRM', 'vCrmCustomers', 'vPortal'],
  ['device.edit', 'vEquipNew'],
  ['device.view', 'vFaultKB', 'vMaintStats', 'vOEELegacy', 'vRepairStats', 'vSpares'],
  ['erp.view', 'openCustomers', 'vAging', 'vErp', 'vInvNew', 'vQuoteList', 'vRecon', 'vSales', 'vSalesPerf'],
  [
    'fin.view',
    'vAR',
    'vCostCfg',
    'vCostSheet',
    'vFinAssets',
    'vFinHealth',
    'vFinInvoices',
    'vFinReport',
    'vInitWiz',
    'vInvoiceLedger',
  ],
  [
    'hr.view',
    'vArchive',
    'vAssessNew',
    'vAttGroup',
    'vAttStat',
    'vAttendBoard',
    'vHr',
    'vHrRisk',
    'vKRules',
    'vKTypeNew',
    'vPayBatch',
    'vSalaryCalc',
  ],
  [
    'mes.view',
    'vAsmLine',
    'vAsmNew',
    'vAsmReport',
    'vAsmSetup',
    'vBoard',
    'vBoardTV',
    'vDieCutTrack',
    'vDowntime',
    'vEnergyBoard',
    'vFactories',
    'vFgCost',
    'vFieldOps',
    'vGantt',
    'vGoldReport',
    'vHourWarn',
    'vIndRouting',
    'vLineDispatch',
    'vLineNew',
    'vLineSetup',
    'vLineWork',
    'vLines',
    'vLnEdit',
    'vMatAlert',
    'vMatAudit',
    'vMatPick',
    'vMatSpecEdit',
    'vMes',
    'vPersonBoard',
    'vProcLogs',
    'vQrBatch',
    'vRouting',
    'vRoutingNew',
    'vRtEdit',
    'vSemiCost',
    'vSemiIn',
    'vSemiLedger',
    'vShiftLedger',
    'vStepBoard',
    'vStepDispatch',
    'vStepOvertime',
    'vTrace',
    'vWorkOrders',
    'vWsEdit',
  ],
  ['oem.view', 'vOEM'],
  ['office.edit', 'vTuyaGuide'],
  ['park.view', 'vAccess', 'vPark', 'vParkCam', 'vStoreCam'],
  ['qc.view', 'vAIQC', 'vQCInsp'],
  ['report.view', 'vReportHome', 'vReports'],
  ['shop.view', 'vShop', 'vShopPlat', 'vStoreDash'],
  ['store.view', 'vStore', 'vStoreCost', 'vStoreStock'],
  [
    'wms.view',
    'vLogiHome',
    'vLogiOrders',
    'vLotExpiry',
    'vMatHome',
    'vMatNew',
    'vMaterials',
    'vPickAdmin',
    'vPoNew',
    'vPurchases',
    'vQCTrend',
    'vQuoNew',
    'vReplenish',
    'vRfqHome',
    'vStockTurn',
    'vWInOut',
    'vWMove',
    'vWarehouses',
    'vWhCheck',
    'vWhDetail',
    'vWms',
  ],
  [
    RUNS_COMPANY,
    'vAiLearn',
    'vCtrFlowSet',
    'vDecisions',
    'vDingApproval',
    'vDingAttendance',
    'vISV',
    'vReleases',
  ],
  [SEES_BATCHES, 'vInvBatch'],
  [SEES_CHAIN_WORK, 'vChain'],
  [SEES_INVOICES, 'vInvoices'],
  [{ module: 'wms', prices: true }, 'vPriceCompare'],
  [{ module: ['device', 'mes'] }, 'vEnergy', 'vOEE'],
  [{ module: ['fin', 'report'] }, 'vExpenseStat'],
  [{ module: ['mes', 'erp', 'wms'] }, 'vMRP'],
  [SEES_BUDGETS, 'vBudgetReq', 'vItems'],
  [{ role: 'manager', module: 'inspect' }, 'vInspectLog', 'vInspectPlan', 'vTplMgr'],
  [{ role: 'manager', module: 'notice', edit: true }, 'vAnnStats'],
]

/** These open all the same, and say in words of their own what they take. */
const EXPLAINING: typeof NEEDS = [
  ['prices', 'vPurchase', 'vQuotation', 'vSupAccount', 'vVendors'],
  ['chat.view', 'vCommunity', 'vCorpChats'],
  [RUNS_COMPANY, 'vAccAdd', 'vAccount', 'vAcctNew', 'vCompanySet', 'vEnterpriseSet'],
  [INVITING, 'vInvitePage'],
  [{ role: 'admin', module: 'dashboard' }, 'vExecDash'],
]

/**
 * Turns the rows round: `['oem.view', 'vOEM']` becomes the entry `vOEM` → `'oem.view'`, and a row
 * with three screens gives three entries. A screen can hold one right only. Were it listed twice,
 * the later row would win without an error, and the rows of `EXPLAINING` come after those of
 * `NEEDS`.
 */
const RIGHTS = new Map(
  [...NEEDS, ...EXPLAINING].flatMap(([right, ...screens]) => screens.map((screen) => [screen, right])),
)

/**
 * A screen in neither table counts as open to everyone: `vWms` gives `'wms.view'`, but `vMytask`
 * gives `'everyone'`. So a new screen that takes a right needs a row above, or the ways to it are
 * offered to all.
 */
export const rightFor = (screen: ScreenName): Right => RIGHTS.get(screen) ?? 'everyone'

/**
 * Searches `EXPLAINING` itself, because the merged map no longer tells which table an entry came
 * from. `vExecDash` gives true, `vWms` and unlisted screens give false. Whether the user has the
 * right plays no part.
 */
export const explainsItself = (screen: ScreenName) =>
  EXPLAINING.some(([, ...screens]) => screens.includes(screen))

/** Whether a way to this screen is worth drawing. */
export const mayOpen = (screen: ScreenName) => may(rightFor(screen))
