const map = () => import('./line-map')
const downtime = () => import('./downtime')
const usage = () => import('./usage')
const lineCosts = () => import('./line-costs')
const supply = () => import('./supply')
const lineSide = () => import('./line-side')
const assembly = () => import('./assembly')
const routings = () => import('./assembly-routings')
const unitCosts = () => import('./unit-costs')
const recipes = () => import('./recipes')
const lots = () => import('./lots')

export const screens = {
  vLineMap: map,
  vStepAction: downtime,
  vDowntime: downtime,
  vMatAudit: () => import('./usage-audit'),
  vMatTime: usage,
  vMatSpecEdit: usage,
  vLineTotal: lineCosts,
  vMatCost: lineCosts,
  vMatPick: supply,
  vMatAlert: supply,
  vMatRate: supply,

  vLineWork: lineSide,
  vSemiIn: lineSide,
  vSemiLedger: lineSide,
  vAsmLine: assembly,
  vAsmNew: assembly,
  vAsmSetup: routings,
  vAsmEdit: routings,
  vAsmReport: () => import('./assembly-report'),
  vSemiCost: unitCosts,
  vFgCost: unitCosts,

  vBOM: recipes,
  vPickBOM: recipes,
  vCostStruct: () => import('./cost-structure'),
  vLotExpiry: lots,
  vLotDeal: lots,
}
