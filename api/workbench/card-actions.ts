/** What an industry card of the workbench may open: the text that is stored, and its name in the card editor. */
export const ACT_OPTS = [
  ['vSchedHome()', '生产排程'],
  ['vWorkOrders()', '生产工单'],
  ['vMatHome()', '物料库存'],
  ['vQCHome()', '生产质检'],
  ['vFinHome()', '成品库存'],
  ['vSemiHome()', '半成品仓'],
  ['vFactories()', '工厂产线'],
  ['vIndRouting()', '行业标准工序'],
  ['vRouting()', '工艺路线'],
  ['vMes()', 'MES 生产'],
  ['vReports()', '报表中心'],
  ['vTodo()', '待办中心'],
  ['vAnnList()', '通知公告'],
  [`nav('att')`, '考勤打卡'],
  ['vHome()', '智能办公'],
  [`nav('park')`, '智慧园区'],
  [`nav('wms')`, 'WMS 仓储'],
  [`nav('erp')`, 'ERP 业务'],
] as const

/** The key in `nav('att')`, which opens any view by its key. */
export function navKey(act: string): string | undefined {
  return /^nav\('(\w+)'\)$/.exec(act)?.[1]
}
