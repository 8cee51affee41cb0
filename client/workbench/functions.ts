/** The ways into the system's modules. */
import { MODULES, type Module } from '../../api/modules'
import { RUNS_COMPANY } from '../../api/rights'
import { runsPlatform, may, state } from '../shell/session/user'
import type { PlainScreen } from '../shell/routing/routing'
import { mayOpen } from '../shell/routing/screen-rights'
import type { Tile } from './layout/layout'

export const tile = (
  key: string,
  icon: string,
  label: string,
  screen: PlainScreen,
  module?: Module,
): Tile => ({
  key,
  icon,
  label,
  screen,
  module,
})

const FUNCTIONS = [
  tile('crm', '👥', '客户管理', 'vCRM', 'crm'),
  tile('chain', '🔗', '业务全链路', 'vChain', 'chain'),
  tile('erp', '📋', 'ERP 业务', 'vErp', 'erp'),
  tile('oem', '🏭', 'OEM来料', 'vOEM', 'oem'),
  tile('store', '🏬', '门店版', 'vStore', 'store'),
  tile('shop', '🏪', '我的网店', 'vShop', 'shop'),
  tile('portal', '🌐', '客户门户', 'vPortal', 'crm'),
  tile('mes', '🏭', 'MES 生产', 'vMes', 'mes'),
  tile('wms', '📦', 'WMS 仓储', 'vWms', 'wms'),
  tile('park', '🌐', '智慧园区', 'vPark', 'park'),
  tile('meet', '🏛', '会议中心', 'vMeet'),
  tile('office', '🏢', '智能办公', 'vHome', 'office'),
  tile('hr', '👥', '智能人事', 'vHr', 'hr'),
  tile('fin', '💰', '费控中心', 'vCost'),
  tile('appr_doc', '✅', '审批中心', 'vNewDoc', 'appr'),
  tile('appr_todo', '📋', '待办中心', 'vTodo', 'appr'),
  tile('notice', '📢', '通知公告', 'vAnnList'),
  tile('chat', '💬', '员工社区', 'vCommunity', 'chat'),
  tile('worklog', '📝', '工作日志', 'vWorklog', 'dashboard'),
  tile('reports', '📤', '报表中心', 'vReports', 'report'),
  tile('oee', '📈', 'OEE 看板', 'vOEE', 'device'),
  tile('energy', '⚡', '能耗管理', 'vEnergy', 'device'),
  tile('aiqc', '🔍', 'AI 视觉质检', 'vAIQC', 'qc'),
]

/** Only for the administrators of a company that is a service provider. */
const PARTNER = tile('partner', '🤝', '服务商中心', 'vAgent')

/** Only for the administrators of the company that operates the platform. */
const OPERATOR = [tile('isv', '🏦', '支付服务商', 'vISV'), tile('review', '✅', '平台审核', 'vPlatReview')]

/** Their usual way leads through the park, which isn't open to all who keep devices or make the rounds. */
const OUTSIDE_PARK = [
  tile('device', '🔧', '设备管理', 'vEquipHome', 'device'),
  tile('inspect', '🧭', '日常巡检', 'vInspect', 'inspect'),
  tile('fire', '🔥', '消防管理', 'vParkFire', 'inspect'),
]

/** The function centre's tiles, of which those are left out that would only be refused. */
export const functions = () =>
  [
    ...FUNCTIONS,
    ...(may('park.view') ? [] : OUTSIDE_PARK),
    ...(may(RUNS_COMPANY) && state.isAgent ? [PARTNER] : []),
    ...(runsPlatform() ? OPERATOR : []),
  ].filter(({ screen }) => mayOpen(screen))

/** What a worker is there for, where its usual way leads through screens or tiles that only others have. */
const DUTIES = [
  { needs: 'qc.edit', ...tile('checks', '🔎', '检验单', 'vQCInsp') },
  { needs: 'erp.edit', ...tile('purchases', '📑', '采购订单', 'vPurchases') },
] as const

/**
 * For a worker: the meeting centre, and the modules that a role of the company's own lets them change. Approvals are
 * among the functions that every worker has.
 */
export function ownFunctions() {
  const changes = ({ key, module = key }: Tile) =>
    module !== 'appr' && module in MODULES && may({ module: module as Module, edit: true })
  const fromRole = functions().filter((each) => each.key === 'meet' || (state.permRoleName && changes(each)))
  return [
    ...fromRole,
    ...DUTIES.filter(({ needs, screen }) => state.permRoleName && may(needs) && mayOpen(screen)),
  ]
}
