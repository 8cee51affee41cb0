/** The screens that a link may open. */
import { toast } from '../kit/toast'
import { nav, type ScreenName } from './routing'
import { NEED_A_RECORD, VIEWS } from './views'

/** A key opens a view, or a screen by its name. */
const GO: Record<string, ScreenName | keyof typeof VIEWS | 'wk' | 'cost'> = {
  dashboard: 'wk',
  erp: 'erp',
  mes: 'mes',
  wms: 'wms',
  hr: 'hr',
  appr: 'vFlowConfig',
  chat: 'chatlist',
  report: 'report',
  park: 'park',
  inspect: 'inspect',
  notice: 'vNoticeAll',
  device: 'vDevices',
  qc: 'vQCHome',
  oee: 'vOEE',
  energy: 'vEnergy',
  portal: 'vPortal',
  plate: 'vPlate',
  shop: 'vShop',
  cost: 'cost',
  home: 'home',
  quotelist: 'quotelist',
  todo: 'todo',
  att: 'att',
  leave: 'leave',
  ot: 'ot',
  store: 'vStore',
  crm: 'vCRM',
  agent: 'vAgent',
  setting: 'vOrgMgr',
}

/** Further screens that a link may open. All of them open without an argument and change nothing by opening. */
const ONLY_LINKED: ScreenName[] = [
  'vNewDoc',
  'vTplManage',
  'vCondMgr',
  'vApprPerm',
  'vBatchApprove',
  'vPerm',
  'vInvitePage',
  'vPendingPage',
  'vCompanySet',
  'vCompanyVerify',
  'vEnterpriseSet',
  'vRealname',
  'vAbout',
  'vDecisions',
  'vDingApproval',
  'vDingAttendance',
  'vAuditLog',
  'vHrRisk',
  'vFactories',
  'vIndRouting',
  'vGoldReport',
  'vDieCutTrack',
  'vPaperCalc',
  'vImposition',
  'vScrap',
  'vCutPlan',
  'vMoldLife',
  'vFirstPiece',
  'vShelfLife',
  'vBoardOpt',
  'vLaborHours',
  'vFormula',
  'vWireLen',
  'vEnergyLegacy',
  'vEquipHome',
  'vOEELegacy',
  'vEnergyAlert',
  'vReleases',
  'vInvBatch',
  'vEntityAdmin',
  'vContracts',
  'vContractsHub',
  'vContractHome',
  'vCtrReview',
  'vCtrReviewList',
  'vCrmCustomers',
  'vChain',
  'vAR',
  'vMRP',
  'vCostSheet',
  'vQuotation',
  'vPurchase',
  'vStoreCost',
  'vStoreStock',
  'vStoreDev',
  'vStoreCam',
]

/** The only names that `fn` accepts. */
export const LINKED_SCREENS = new Set<string>([
  ...Object.values(GO).filter((name) => name.startsWith('v')),
  ...Object.values(VIEWS).filter((name) => !NEED_A_RECORD.includes(name)),
  ...ONLY_LINKED,
])

export async function openTarget(go: string, fn: string, open: (name: 'vAccount') => Promise<void>) {
  if (LINKED_SCREENS.has(fn)) return open(fn as 'vAccount')
  const target = Object.hasOwn(GO, go) ? GO[go]! : Object.hasOwn(VIEWS, go) ? go : undefined
  if (!target) return toast('该应用暂未开放独立设置页，可在工作台进入')
  return LINKED_SCREENS.has(target) ? open(target as 'vAccount') : nav(target)
}
