/*
 * Holds ready-made roles as plain data: a title, a line of explanation and the permissions that go
 * with each post. There are no functions and no state here; whoever imports the list reads it as
 * it stands. Permissions are written as module and kind, such as "mes.view" or "mes.edit", and
 * seeing and editing are listed separately, so an entry that may edit a module also names its view
 * permission.
 */
import type { Permission } from '../../../api/modules'

/**
 * Typing the permissions as Permission, not as string, makes the compiler reject a misspelt module
 * or kind in the list below.
 */
interface Template {
  n: string
  note: string
  p: Permission[]
}

/** Roles that factories usually have, to begin with. */
export const ROLE_TPLS: Template[] = [
  {
    n: '会议室管理员',
    note: '会议室预约与办公资源管理',
    p: ['office.view', 'office.edit', 'notice.view', 'chat.view'],
  },
  {
    n: '车间主任',
    note: '生产排产、生产线设置、设备与巡检',
    p: [
      'mes.view',
      'mes.edit',
      'device.view',
      'device.edit',
      'inspect.view',
      'inspect.edit',
      'qc.view',
      'hr.view',
      'notice.view',
      'chat.view',
    ],
  },
  {
    n: '生产计划员',
    note: '排产计划与物料协同',
    p: ['mes.view', 'mes.edit', 'wms.view', 'report.view', 'notice.view'],
  },
  { n: '质检员', note: '来料/过程/出货检验', p: ['qc.view', 'qc.edit', 'mes.view', 'notice.view'] },
  { n: '仓管员', note: '出入库、盘点、物料', p: ['wms.view', 'wms.edit', 'inspect.view', 'notice.view'] },
  { n: '采购员', note: '采购下单与供应商', p: ['erp.view', 'erp.edit', 'wms.view', 'notice.view'] },
  {
    n: '设备管理员',
    note: '设备台账、保养、点检',
    p: ['device.view', 'device.edit', 'inspect.view', 'inspect.edit', 'notice.view'],
  },
  {
    n: '财务总监',
    note: '费控、报表、财务审批',
    p: [
      'fin.view',
      'fin.edit',
      'report.view',
      'report.edit',
      'erp.view',
      'company.view',
      'appr.view',
      'appr.edit',
    ],
  },
  { n: '会计', note: '记账、报销审核、报表', p: ['fin.view', 'fin.edit', 'report.view', 'appr.view'] },
  { n: '出纳', note: '收付款、银行对账', p: ['fin.view', 'fin.edit', 'report.view'] },
  {
    n: '人事专员',
    note: '员工档案、考勤、公告',
    p: ['hr.view', 'hr.edit', 'notice.view', 'notice.edit', 'appr.view', 'chat.view'],
  },
  { n: '巡检员', note: '日常/安全/消防巡检', p: ['inspect.view', 'inspect.edit', 'notice.view'] },
  {
    n: '店长',
    note: '门店/网店经营与订单',
    p: ['store.view', 'store.edit', 'shop.view', 'shop.edit', 'report.view'],
  },
]
