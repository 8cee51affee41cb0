import type { Right } from '../../api/rights'
import { SEES_BATCHES } from '../../api/warehouse/rules'
import { may } from './may'
import type { ScreenName } from './routing'

/** What a screen asks of whoever opens it, where screens that ask something else lead there. */
const RIGHTS: Partial<Record<ScreenName, Right>> = {
  vCostSheet: 'fin.view',
  vDieCutTrack: 'mes.view',
  vErp: 'erp.view',
  vFactories: 'mes.view',
  vGoldReport: 'mes.view',
  vIndRouting: 'mes.view',
  vInvBatch: SEES_BATCHES,
  vMes: 'mes.view',
  vMRP: { module: ['mes', 'erp', 'wms'] },
  vPark: 'park.view',
  vReports: 'report.view',
  vRouting: 'mes.view',
  vWms: 'wms.view',
  vWorkOrders: 'mes.view',
}

/** Whether a way to this screen is worth drawing. */
export const mayOpen = (screen: ScreenName) => may(RIGHTS[screen] ?? 'everyone')
