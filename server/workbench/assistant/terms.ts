import type { Vocabulary } from '../../../api/workbench/assistant'

/** What people say in every factory. */
export const EVERYDAY_TERMS: Vocabulary['terms'] = {
  厂里怎么样: 'dash_all',
  厂里情况: 'dash_all',
  还剩多少: 'stock',
  还有多少料: 'stock',
  要我批: 'approval',
  等我批: 'approval',
  天假: 'leave_page',
  请个假: 'leave_page',
}

/** What the people of an industry say, by the industry's code. The first term that a sentence contains decides. */
export const INDUSTRY_TERMS: Record<string, Vocabulary['terms']> = {
  general: { 领零件: 'pick', 还有多少零件: 'stock', 今天装了多少: 'dash_prod' },
  print: { 领纸: 'pick', 领油墨: 'pick', 还有多少纸: 'stock', 今天印了多少: 'dash_prod' },
  electron: { 领元件: 'pick', 还有多少元件: 'stock', 今天贴了多少: 'dash_prod' },
  textile: { 领布: 'pick', 领面料: 'pick', 还有多少布: 'stock', 今天缝了多少: 'dash_prod' },
  food: { 领配料: 'pick', 还有多少原料: 'stock', 今天包了多少: 'dash_prod' },
  metal: { 领钢材: 'pick', 领刀具: 'pick', 还有多少钢材: 'stock', 今天加工了多少: 'dash_prod' },
  chem: { 领助剂: 'pick', 还有多少原料: 'stock', 今天灌了多少: 'dash_prod' },
}
