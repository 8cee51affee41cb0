/** What materials weigh, and checks of what a step really used. */
import { round, sum } from '../../../../api/money'
import { auditDifference, TOLERANCE, usesOf } from '../../../../api/production/materials/usage/demand'
import {
  NewAudit,
  NewWeight,
  type UsageApi,
  type Weighed,
} from '../../../../api/production/materials/usage/usage'
import { dayText } from '../../../../api/times'
import { inUnit } from '../../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import { type InCompany, list } from '../../../base/lists'
import { keepWeight, WEIGHTS } from '../../../warehouse/stock/weights'
import { stockRows } from '../../../warehouse/stock/rows'
import { demoAudits } from '../running/demo'
import { fedLines } from '../running/feeds'
import { edit, read } from '../records'

const USAGE_AUDITS = list('usageAudits', { read, at: ({ date }) => date, demo: demoAudits })

/**
 * Worked out from the stored audits, so the figures need no totals of their own.
 */
const differences = USAGE_AUDITS.derived(({ mat, unit, ...audit }) => ({
  mat,
  unit,
  ...auditDifference(audit),
}))

export const usage: Endpoints<UsageApi> = {
  'GET /mat/audit/figures': {
    right: read,
    async run(reading) {
      const weights = new Map((await WEIGHTS.all(reading)).map(({ sku, kg }) => [sku, kg]))
      const all = await differences(reading)
      // A rate exactly at the tolerance is neither over nor under. For the weight, a difference of
      // 3 drums at 18 kg each adds 54. A unit that can't be turned into kg adds 0, so such audits
      // are counted but not weighed. Each difference is rounded before the sum.
      return {
        count: all.length,
        over: all.filter(({ rate }) => rate > TOLERANCE).length,
        under: all.filter(({ rate }) => rate < -TOLERANCE).length,
        kg: sum(all, ({ mat, unit, diff }) => round(diff * (inUnit(1, unit, 'kg', weights.get(mat)) ?? 0))),
      }
    },
  },

  'GET /mat/weights': { right: read, run: weighable },

  'POST /mat/weight': {
    right: edit,
    body: NewWeight,
    async run(change, { mat, kg, unit }) {
      if (kg <= 0) refuse('请填写每单位重量')
      // Only a material on the list of what can be weighed gets a weight, and its name comes from
      // there, not from the caller.
      const { name } = (await weighable(change)).find((each) => each.mat === mat) ?? refuse('没有这种物料')
      // A blank unit becomes a drum, as in "18 kg/桶".
      const desc = `${kg} kg/${unit.trim() || '桶'}`
      await keepWeight(change, { sku: mat, name, kg, desc })
      await audit(change, '物料规格维护', `${name} ${desc}`)
      return { desc }
    },
  },

  'POST /mat/audit': {
    right: edit,
    body: NewAudit,
    async run(change, { line, step, mat, runH, actQty }) {
      if (!actQty) refuse('请填写实称用量')
      const fed = (await fedLines(change)).find((each) => each.line.id === line)
      // A use points to its step by position, whereas the caller sends the step's id, so the id is
      // looked up through the line's own steps.
      const use = fed && usesOf(fed).find((each) => fed.line.steps[each.at]!.id === step && each.mat === mat)
      // A use without a weight is refused like one that doesn't exist.
      if (!fed || !use?.kg) return refuse('该工序未配置此耗材')
      // The standard is the hourly use times the hours run: 1.5 an hour over 8 hours gives 12.
      // Names, unit and standard are stored with the audit, so it keeps what held on the day even
      // if the line is set up differently later.
      const check = await USAGE_AUDITS.put(change, {
        id: newId(),
        date: dayText(),
        line: use.line,
        step: use.label,
        mat,
        name: use.name,
        unit: use.unit,
        runH,
        qty: round(fed.line.steps[use.at]!.speed * runH, 0),
        stdQty: round(use.perH * runH, 6),
        actQty,
        by: change.session.name,
      })
      await audit(change, '用料核对', `${use.line} ${use.name} 标准${check.stdQty} 实称${actQty}`)
      return check
    },
  },
}

/** The categories of what is weighed. */
const WEIGHED = ['纸张', '油墨', '耗材']

/** The materials that have a weight, then the stocked consumables that have none. */
async function weighable(reading: InCompany): Promise<Weighed[]> {
  // Weights go in first and win. The stock then adds only materials not yet listed, so one that
  // lies in several warehouses appears once.
  const all = new Map<string, Weighed>()
  for (const { sku, name, kg, desc } of await WEIGHTS.all(reading)) all.set(sku, { mat: sku, name, kg, desc })
  for (const { sku, name, cat } of await stockRows(reading)) {
    if (WEIGHED.includes(cat) && !all.has(sku)) all.set(sku, { mat: sku, name })
  }
  return [...all.values()]
}
