import { words } from '../word-list'

/** The notices about approvals. "审批播报" lists these kinds. */
export const APPROVAL_KINDS = ['审批', 'submit', 'pass', 'reject', 'assess', '传阅', '催阅', '合同'] as const

/**
 * What a notice is about. `client/messaging/notices/notice-kinds.ts` says for each what it opens, and what key of a
 * record the notice then carries.
 */
export const NOTICE_KINDS = [
  ...APPROVAL_KINDS,
  ...words(
    'info',
    // People and accounts.
    '外勤 补卡 排班 调岗 工资 工资表 账号 角色 手机号 实名认证 企业认证 平台审核 服务商',
    // What people tell each other.
    '公告 消息 催读 好友 放行 社区 日志 会议 会议室',
    // Production.
    '生产 派工 报工 现场 领料 领料结果',
    // Goods and money.
    '订单 仓储 盘点 调拨 批次 采购 采购单 缺料 补货 报价 财务 应收 应付 加工费 档案 履约 费控 预算 质检 网店',
    '询价',
    // Equipment and the park.
    '设备 报修 维修 巡检 dev 办公报修 fire 告警结果 消防设备 摄像头 门禁 visitor 接待',
  ),
]
export type NoticeKind = (typeof NOTICE_KINDS)[number]

/** A notice of this kind that speaks of a record rings on its reader's open pages. */
export const URGENT = 'fire' satisfies NoticeKind

/** So begins the title of an urgent notice that comes before all others. */
export const GRAVEST = '🔥 紧急'

/** Of unread urgent notices, newest first, the one that a page keeps in sight. */
export const gravestOf = <Notice extends { title: string }>(notices: readonly Notice[]) =>
  notices.find(({ title }) => title.startsWith(GRAVEST)) ?? notices[0]
