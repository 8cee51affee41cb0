/** What a link may open. */
import { words } from '../../../api/word-list'
import type { PlainScreen } from './screen-names'
import { VIEWS } from './views'

/** What a link's `go` opens, beside what `VIEWS` names. */
export const GO: Record<string, PlainScreen> = {
  ...VIEWS,
  appr: 'vFlowConfig',
  chat: 'vChatList',
  notice: 'vNoticeAll',
  device: 'vDevices',
  qc: 'vQCHome',
  oee: 'vOEE',
  energy: 'vEnergy',
  portal: 'vPortal',
  plate: 'vPlate',
  shop: 'vShop',
  cost: 'vCost',
  store: 'vStore',
  crm: 'vCRM',
  agent: 'vAgent',
  setting: 'vOrgMgr',
}

/** Further screens that a link may open. All of them open without an argument and change nothing by opening. */
const ONLY_LINKED: PlainScreen[] = words(
  'vNewDoc vTplManage vCondMgr vApprPerm vBatchApprove vPerm vInvitePage vPendingPage vCompanySet',
  'vCompanyVerify vEnterpriseSet vRealname vAbout vDecisions vDingApproval vDingAttendance vAuditLog vHrRisk',
  'vFactories vIndRouting vGoldReport vDieCutTrack vPaperCalc vImposition vScrap vCutPlan vMoldLife',
  'vFirstPiece vShelfLife vBoardOpt vLaborHours vFormula vWireLen vEnergyLegacy vBoardTV vEquipHome',
  'vOEELegacy vEnergyAlert vReleases vReports vReportHome vInvBatch vEntityAdmin vContracts vContractsHub',
  'vContractHome vCtrReview vCtrReviewList vCrmCustomers vChain vAR vMRP vCostSheet vQuotation vPurchase',
  'vStoreCost vStoreStock vStoreDev vStoreCam',
)

/** The only names that a link's `fn` accepts. */
export const LINKED_SCREENS = new Set<string>([...Object.values(GO), ...Object.values(VIEWS), ...ONLY_LINKED])
