/** The screens that a keyword opens. The longest keyword in a sentence wins; among equals, the earliest here. */
import type { Role } from '../../../shell/state'
import type { Opening } from './replies'

/**
 * A plain list of role names holds no rank, so 'admin' has to be named here as well. A row with
 * this list is closed to the other roles, such as 'staff'.
 */
const MANAGERS: Role[] = ['admin', 'manager']
/**
 * For the rows that managers may not open either: the cockpit, the accounts, the permissions and
 * the operation log. A refusal for them shouldn't point to middle management, which is what
 * `managersToo` in `noRight` tells apart.
 */
const ADMINS: Role[] = ['admin']

/** `title` is named in a refusal; `roles` may open the screen where not all may. */
const row = (keywords: string, screen: Opening, title: string, say: string, roles?: Role[]) => ({
  keywords: keywords.split(' '),
  screen,
  title,
  say,
  roles,
})

/**
 * 库存台账 beats the 库存 inside it by length, while in 采购合同 both 采购 and 合同 have two characters and the
 * purchase row wins by standing first. So moving a row can change what a sentence opens. `roles`
 * guards the words, not the screen: 报销 and 费控 both open `vCost`, but just the second is kept to
 * managers. A row without `roles` isn't open to everybody either: 订单, 门禁 and 监控 have none, and
 * panel.test.ts expects a refusal for staff with warehouse rights alone. Keywords are parted by
 * single blanks; a double one would add an empty keyword, which every sentence contains.
 */
export const DESTINATIONS = [
  row(
    '合同审查 审合同 审查合同',
    ['vCtrReview'],
    '合同审查',
    '好的，打开合同审查，上传或粘贴合同就能检测要素',
    MANAGERS,
  ),
  row(
    '库存台账 库存明细 库存清单',
    ['vStock'],
    '库存台账',
    '好的，打开库存台账（数量、库位、金额按权限显示）',
  ),
  row(
    '库存审查 检查库存 看看库存 库存情况 库存管理 查库存 库存',
    ['vStock'],
    '库存管理',
    '好的，打开库存台账',
  ),
  row('领原材料 领材料 领料 要领', ['vFieldOps', 'pick'], '领料', '好的，打开领料申请，填物料和数量就行'),
  row('入库 收货登记', ['vFieldOps', 'in'], '入库', '好的，打开入库登记'),
  row('出库 发料', ['vFieldOps', 'out'], '出库', '好的，打开出库登记'),
  row(
    '工作日志 今天干了什么 今天做了什么 干了什么 工作记录 记录一下',
    ['vFieldOps', 'log'],
    '工作日志',
    '好的，打开工作日志，写一句今天干了什么',
  ),
  row('现场作业', ['vFieldOps', 'pick'], '现场作业', '好的，打开现场作业（领料/入库/出库/日志）'),
  row('仓库 库位 仓位', ['vWarehouses'], '仓库', '好的，打开仓库与库位'),
  row('物料 材料 原辅料', ['vMaterials'], '物料', '好的，打开物料管理'),
  row('采购单 采购订单 采购', ['vPurchase'], '采购', '好的，打开采购管理', MANAGERS),
  row('销售订单 订单', ['vSales'], '销售订单', '好的，打开销售订单'),
  row('客户', ['openCustomers'], '客户档案', '好的，打开客户档案'),
  row('供应商', ['vVendors'], '供应商', '好的，打开供应商档案', MANAGERS),
  row('合同', ['vContractsHub'], '合同管理', '好的，打开合同管理（销售/采购/劳动合同）', MANAGERS),
  row('费用报销 我要报销 填报销 报销单 报销', ['vCost'], '报销', '好的，打开报销单，填金额和事由提交就行'),
  row('费控中心 费控 费用总览 预算', ['vCost'], '费控中心', '好的，打开费控中心', MANAGERS),
  row('发票', ['vInvoices'], '发票', '好的，打开发票管理', MANAGERS),
  row('考勤 打卡', ['nav', 'att'], '考勤', '好的，打开考勤打卡'),
  row('请假 我要请假 调休', ['nav', 'leave'], '请假', '好的，打开请假申请，选类型和日期就行'),
  row('加班 我要加班', ['nav', 'ot'], '加班', '好的，打开加班申请'),
  row('工资 薪资 薪水', ['nav', 'salary'], '工资条', '好的，打开工资条'),
  row('人事 员工档案 员工 花名册', ['nav', 'hr'], '智能人事', '好的，打开智能人事', MANAGERS),
  row('巡检', ['nav', 'inspect'], '巡检', '好的，打开日常巡检'),
  row('整改', ['nav', 'rectify'], '整改单', '好的，打开整改单跟踪'),
  row('审批', ['nav', 'appr'], '审批中心', '好的，打开审批中心', MANAGERS),
  row('待办', ['nav', 'todo'], '待办', '好的，打开今日待办'),
  row('消息 聊天', ['nav', 'msg'], '消息', '好的，打开消息'),
  row('通讯录 电话 联系人', ['nav', 'addr'], '通讯录', '好的，打开通讯录'),
  row('驾驶舱 经营看板 看板', ['nav', 'execdash'], '管理层驾驶舱', '好的，打开管理层驾驶舱', ADMINS),
  row('报表 统计', ['vReports'], '报表', '好的，打开报表中心', MANAGERS),
  row('生产 MES 车间', ['nav', 'mes'], '生产', '好的，打开 MES 生产管理'),
  row('排产 排程', ['vSchedHome'], '排产', '好的，打开排产'),
  row('质量 质检 QC', ['vQCHome'], '质量', '好的，打开质量管理'),
  row('设备', ['vEquipHome'], '设备', '好的，打开设备管理'),
  row('消防', ['nav', 'fire'], '消防', '好的，打开消防管理'),
  row('门禁', ['vAccess'], '门禁', '好的，打开门禁通行'),
  row('监控 摄像头 视频', ['nav', 'parkcam'], '视频监控', '好的，打开视频监控'),
  row('园区', ['nav', 'park'], '智慧园区', '好的，打开智慧园区'),
  row('智能办公 智能家居', ['nav', 'home'], '智能办公', '好的，打开智能办公设备'),
  row('组织架构 部门', ['nav', 'org'], '组织架构', '好的，打开组织架构', MANAGERS),
  row('账户 账号', ['nav', 'account'], '人员账户', '好的，打开人员账户', ADMINS),
  row('会议', ['vMeetHome'], '会议', '好的，打开会议管理'),
  row('文件', ['vFileCenter'], '文件中心', '好的，打开文件中心'),
  row('物流 发货', ['vLogiHome'], '物流', '好的，打开物流管理'),
  row('能源 能耗', ['vEnergy'], '能源', '好的，打开能源管理'),
  row('权限', ['vPerm'], '权限', '好的，打开权限配置', ADMINS),
  row('操作日志 审计', ['vAuditLog'], '操作日志', '好的，打开操作日志', ADMINS),
  row('我的 个人', ['nav', 'mine'], '我的', '好的，打开我的'),
  row('工作台 首页', ['nav', 'wk'], '工作台', '好的，回到工作台'),
]
