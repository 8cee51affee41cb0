/** What an industry card of the workbench may open: the text that is stored, and its name in the card editor. */
export const OFFERED_ACTIONS = [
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

/** Calculators and boards that only some industries need. Their default cards open them; the editor doesn't offer them. */
export const TOOL_CARDS = {
  'vImposition()': '🧩 拼版计算器',
  'vPlate()': '🗂️ 合版拼版',
  'vPaperCalc()': '📐 纸张核算',
  'vGoldReport()': '🔥 烫金报工',
  'vDieCutTrack()': '📦 模切追踪',
  'vScrap()': '♻️ 水口料核算',
  'vCutPlan()': '✂️ 裁床排料',
  'vMoldLife()': '🔩 模具寿命',
  'vFirstPiece()': '📏 首件确认',
  'vShelfLife()': '⏳ 效期预警',
  'vBoardOpt()': '🪚 板材开料',
  'vLaborHours()': '⏱️ 工时核算',
  'vFormula()': '🧪 配料单计算',
  'vWireLen()': '🔌 线束线长',
}

export type CardAction = (typeof OFFERED_ACTIONS)[number][0] | keyof typeof TOOL_CARDS

export function isCardAction(act: string): act is CardAction {
  return OFFERED_ACTIONS.some(([text]) => text === act) || Object.hasOwn(TOOL_CARDS, act)
}

/** The key in `nav('att')`, which opens any view by its key. */
export function navKey(act: string): string | undefined {
  return /^nav\('(\w+)'\)$/.exec(act)?.[1]
}
