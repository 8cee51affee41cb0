/** Whether costing is set up, and knows what was made. */
import { type Finding, judged } from '../../../api/finance/ledger/health'
import { thisMonth } from '../../../api/times'
import type { Check } from '../../base/subsystem'
import { WORKORDERS } from '../../production/orders/records'
import { PRODUCT_BILLS } from '../../sales/orders/materials/product-bills'
import { CHAIN_WORK } from '../../sales/orders/records'
import { configOf } from './config'
import { finishedJobs } from './jobs'
import { SHEETS, WORK_COSTS } from './records'

/**
 * The pair is kept even where `settled` is empty. In the map made of it, `has` therefore tells
 * whether a work order was costed at all, and `get` whether a month has settled it.
 */
const costedWork = WORK_COSTS.derived(({ wo_no, settled }) => [wo_no, settled] as const)

export const costingChecks: Check = async (reading) => {
  const period = thisMonth()
  const { wizard_done } = await configOf(reading)
  const [bills, sheets] = [await PRODUCT_BILLS.count(reading), await SHEETS.count(reading, period)]
  const finished = await finishedJobs(reading)
  const costed = new Map(await costedWork(reading))
  const open = finished.filter((no) => !costed.has(no)).length
  // With no finished work order `every` is true, so a month without sheets then reads as not
  // applicable instead of missing. One finished order that is not settled makes it false.
  const isSettled = finished.every((no) => costed.get(no))
  const makes = (await WORKORDERS.count(reading)) + (await CHAIN_WORK.count(reading)) > 0
  // Applies only while there are no work orders of either kind, no bill lines and no sheet this
  // month. The first of any of these turns it to `false`, and the findings of what is missing can
  // show.
  const unused: Finding | false = !makes && !bills && !sheets && ['na', '没有生产，不用核算']
  return {
    核算方式: judged(
      '已完成初始化',
      !wizard_done && unused,
      !wizard_done && ['missing', '还没有完成成本核算初始化'],
    ),
    '产品 BOM': judged(`共 ${bills} 行`, unused, !bills && ['missing', '还没有录入产品的物料清单']),
    本期成本单: judged(
      `${period} 共 ${sheets} 张`,
      unused,
      !sheets && isSettled && ['na', `${period} 还没有完工的工单`],
      !sheets && ['missing', `${period} 还没有成本单`],
    ),
    工单成本: judged(
      `${finished.length} 张完工工单都已核算`,
      !finished.length && ['na', '还没有完工的工单'],
      open && [open < finished.length ? 'part' : 'missing', `${open} 张完工工单还没有核算成本`],
    ),
  }
}
