/** What the assistant can be taught to do with a sentence, in the order in which the learning centre offers it. */
export const INTENT_NAMES = {
  dash_att: '问出勤',
  dash_prod: '问产量',
  dash_month: '问本月产量',
  dash_all: '问今日概览',
  dash_leave: '问请假',
  agg_machine: '问机台产出',
  agg_worker: '问产量排名',
  agg_op: '问工序产出',
  stock: '查库存',
  stock_page: '打开库存台账',
  pick: '开领料单',
  in: '开入库单',
  out: '开出库单',
  report: '开报工',
  leave_page: '开请假单',
  approval: '开审批中心',
  none: '忽略（不再提示）',
}

export type Intent = keyof typeof INTENT_NAMES
export const INTENTS = Object.keys(INTENT_NAMES) as Intent[]

/** Phrases are compared without blanks and punctuation. */
export const stripped = (text: string) => text.replace(/[？?。！!，,\s]/g, '')
