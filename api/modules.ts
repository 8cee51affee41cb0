/** The parts of the system that a role may be allowed to see or to change, in the order in which they are listed. */
export const MODULES = {
  dashboard: '工作台与驾驶舱',
  notice: '公告',
  crm: '客户管理',
  chain: '业务全链路',
  erp: 'ERP 业务',
  oem: 'OEM来料',
  store: '门店版',
  shop: '我的网店',
  mes: 'MES 生产',
  wms: 'WMS 仓储',
  park: '智慧园区',
  office: '智能办公',
  fin: '费控与财务',
  appr: '审批',
  chat: '消息与社区',
  report: '报表中心',
  hr: '智能人事',
  device: '设备',
  inspect: '巡检',
  qc: '质检',
  company: '企业设置',
} as const
export type Module = keyof typeof MODULES
/** A module key, a point and `view` or `edit`; "*" stands for everything. */
export type Permission = `${Module}.${'view' | 'edit'}` | '*'
