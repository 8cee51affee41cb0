import type { Right } from '../../api/rights'
import { SEES_CHAIN_WORK } from '../../api/sales/orders/duties'
import { SEES_BATCHES } from '../../api/warehouse/duties'
import { may } from './may'
import type { ScreenName } from './routing'

/** What a screen asks of whoever opens it, where screens that ask something else lead there or back. */
const RIGHTS: Partial<Record<ScreenName, Right>> = {
  vAccess: 'park.view',
  vBoard: 'mes.view',
  vChain: SEES_CHAIN_WORK,
  vCostSheet: 'fin.view',
  vCRM: 'crm.view',
  vDieCutTrack: 'mes.view',
  vErp: 'erp.view',
  vFactories: 'mes.view',
  vFieldOps: 'mes.view',
  vFinReport: 'fin.view',
  vGoldReport: 'mes.view',
  vHr: 'hr.view',
  vIndRouting: 'mes.view',
  vInvBatch: SEES_BATCHES,
  vLines: 'mes.view',
  vMes: 'mes.view',
  vMRP: { module: ['mes', 'erp', 'wms'] },
  vPark: 'park.view',
  vParkCam: 'park.view',
  vPortal: 'crm.view',
  vQCInsp: 'qc.view',
  vReportHome: 'report.view',
  vReports: 'report.view',
  vRouting: 'mes.view',
  vSales: 'erp.view',
  vShop: 'shop.view',
  vStore: 'store.view',
  vStoreCost: 'store.view',
  vStoreStock: 'store.view',
  vWhDetail: 'wms.view',
  vWms: 'wms.view',
  vWorkOrders: 'mes.view',
}

export const rightFor = (screen: ScreenName): Right => RIGHTS[screen] ?? 'everyone'

/** Whether a way to this screen is worth drawing. */
export const mayOpen = (screen: ScreenName) => may(rightFor(screen))
