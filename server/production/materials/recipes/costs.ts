/** The unit costs of semi-finished and finished goods, from the company's routings and prices. */
import { round } from '../../../../api/money'
import { routingOf } from '../../../../api/production/materials/assembly/rules'
import {
  type CostBook,
  goodsCost,
  listedPrice,
  rawPrice,
  semiCostOf,
} from '../../../../api/production/materials/recipes/cost-rules'
import type { CostsApi } from '../../../../api/production/materials/recipes/costs'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import { type InCompany, isDemoCompany } from '../../../base/lists'
import { MATERIALS } from '../../../warehouse/masters/materials'
import { WEIGHTS } from '../../../warehouse/stock/weights'
import { ROUTINGS } from '../../structure/records'
import { MAT_PRICE, RAW_PRICE } from '../assembly/demo'
import { finishedGoods } from './products'
import { ASSEMBLY_ROUTINGS, edit, read, seesUnitCosts, SEMI_COST } from '../records'

export const costs: Endpoints<CostsApi> = {
  'GET /mat/semi-costs': {
    right: read,
    // Returns null to those who may not see unit costs, whereas adopting them is refused with a
    // message. A good without a cost is shown as 0, next to the cost worked out for it.
    async run(reading) {
      if (!seesUnitCosts(reading.session)) return null
      return (await rolledUp(reading)).map(({ good, auto }) => ({ ...good, cost: good.cost ?? 0, auto }))
    },
  },

  'POST /mat/semi-costs/adopt': {
    right: edit,
    async run(change) {
      if (!seesUnitCosts(change.session)) refuse('成本数据仅管理层可见')
      // All costs are worked out before the first one is stored, so none in this run rests on a
      // price adopted earlier in it. Goods whose result has no source keep their old cost.
      for (const { good, auto } of await rolledUp(change))
        if (auto.source) await SEMI_COST.put(change, { ...good, cost: round(auto.unit, 4) })
      await audit(change, '半成品成本结转', '按工艺自动更新半成品单价')
    },
  },

  'GET /mat/cost-cards': {
    right: read,
    async run(reading) {
      if (!seesUnitCosts(reading.session)) return null
      const routings = await ASSEMBLY_ROUTINGS.all(reading)
      const register = await SEMI_COST.all(reading)
      const prices = await purchasePrices(reading)
      // Routings, register and prices are read once and shared by all the cards, so every good is
      // costed from the same figures.
      return (await finishedGoods(reading)).map((good) => ({
        ...goodsCost(good, routingOf(routings, good.sku), register, prices),
      }))
    },
  },
}

/**
 * A demo company gets a fixed price list. Others get their material master with the weight in `kg`
 * added by sku, which is undefined where none is recorded.
 */
async function purchasePrices(reading: InCompany) {
  if (isDemoCompany(reading)) return MAT_PRICE
  const weights = new Map((await WEIGHTS.all(reading)).map(({ sku, kg }) => [sku, kg]))
  return (await MATERIALS.all(reading)).map((material) => ({ ...material, kg: weights.get(material.sku) }))
}

/**
 * Works out a cost for each good in the register without storing anything; the list shows the
 * result and adopting writes it. The register serves both as the list of goods and as part of the
 * book they are costed from.
 */
async function rolledUp(reading: InCompany) {
  const register = await SEMI_COST.all(reading)
  const prices = await purchasePrices(reading)
  const book: CostBook = {
    routings: await ROUTINGS.all(reading),
    register,
    price: (material) =>
      isDemoCompany(reading) ? rawPrice(RAW_PRICE, prices, material) : listedPrice(prices, material),
  }
  return register.map((good) => ({ good, auto: semiCostOf(book, good) }))
}
