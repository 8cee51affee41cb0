/** The costing settings, and the wizard's line. */
import { Type } from '@sinclair/typebox'
import {
  adviceOf,
  type CostConfig,
  type CostIndustry,
  departures,
  PRESETS,
} from '../../../api/finance/costing/choices'
import {
  ByCostIndustry,
  type ConfigApi,
  ConfigFields,
  CostLine,
  FirstLine,
} from '../../../api/finance/costing/config'
import { Editing, FromMonth } from '../../../api/schemas'
import { thisMonth } from '../../../api/times'
import { exact } from '../../../api/money'
import { inUnit, piecesIn } from '../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { checkedName } from '../../org/people'
import { kwhPricesOf, setKwhPrice } from '../../production/structure/factories'
import { declared, edited } from '../../base/edits'
import { WEIGHTS } from '../../warehouse/stock/weights'
import { CONFIG, FINANCE, FINANCE_EDIT, LINE, ONLY } from './records'

export const settings: Endpoints<ConfigApi> = {
  'GET /cost/config': {
    right: FINANCE,
    async run(reading) {
      const config = await configOf(reading)
      const { rev: line = 0 } = (await LINE.get(reading, ONLY)) ?? {}
      return { config, diff: departures(config), line }
    },
  },

  'POST /cost/config': {
    right: FINANCE_EDIT,
    body: Editing({ from: FromMonth }, ConfigFields),
    async run(change, body) {
      const { now, from } = body
      edited(ConfigFields, await configOf(change), body)
      const config = await changeConfig(change, declared(Type.Partial(ConfigFields), now))
      // An earlier month's price can be corrected to today's.
      const isPriced = 'energy_price' in now || (from && from < thisMonth())
      if (isPriced) await setKwhPrice(change, config.energy_price, from)
      await audit(change, '成本核算配置', PRESETS[config.industry].label)
      return { diff: departures(config) }
    },
  },

  'POST /cost/config/apply-preset': {
    right: FINANCE_EDIT,
    body: ByCostIndustry,
    async run(change, { industry }) {
      await changeConfig(change, { industry, ...adviceOf(industry) })
      await audit(change, '套用成本核算推荐配置', PRESETS[industry].label)
    },
  },

  'POST /cost/wizard/line': {
    right: FINANCE_EDIT,
    body: FirstLine,
    async run(change, body) {
      const { line, ops } = declared(CostLine, body)
      const { rev: known = 0 } = (await LINE.get(change, ONLY)) ?? {}
      if (known !== body.rev) refuse('产线刚被其他人设置过，请重新打开向导')
      const name = checkedName(line.name, '产线名称')
      const { rev } = await LINE.put(change, { id: ONLY, line: { ...line, name }, ops })
      await audit(change, '成本核算建产线', `${name} ${ops.length} 道工序`)
      return { ops: ops.length, rev }
    },
  },

  'POST /cost/wizard/done': {
    right: FINANCE_EDIT,
    async run(change) {
      await changeConfig(change, { wizard_done: true })
    },
  },
}

/** Until a company has saved its own settings, it has those that its industry is advised. */
export async function configOf(reading: InCompany): Promise<CostConfig> {
  const energy_price = (await kwhPricesOf(reading))()
  const stored = await CONFIG.get(reading, ONLY)
  if (stored) {
    const { id: _id, rev: _rev, ...config } = stored
    return { ...config, energy_price }
  }
  const industry = await industryOf(reading)
  return { industry, ...adviceOf(industry), wip_method: 'none', wizard_done: false, energy_price }
}

async function changeConfig(change: InCompany, changes: Partial<CostConfig>) {
  const config = { ...(await configOf(change)), ...changes }
  const { energy_price: _price, ...own } = config
  await CONFIG.put(change, { id: ONLY, ...own })
  return config
}

async function industryOf({ sql, session }: InCompany): Promise<CostIndustry> {
  const [company] = await sql<{ industry: string }>`
    select industry from companies where id = ${session.company}`
  const code = company?.industry ?? ''
  return code === 'metal' ? 'machine' : Object.hasOwn(PRESETS, code) ? (code as CostIndustry) : 'general'
}

/**
 * The line's steps for output of that product in that unit: one that makes 1,000 pieces an hour needs ten hours for 1 万本.
 * Where nobody can tell a ton of the product in the unit, no step says how long it takes.
 */
export async function lineStepsFor(reading: InCompany) {
  const [line, { meter_unit }] = [await LINE.get(reading, ONLY), await configOf(reading)]
  const weights = new Map((await WEIGHTS.all(reading)).map(({ sku, kg }) => [sku, kg]))
  return (unit: string, product: string) => {
    const each =
      meter_unit === 'ton' ? (inUnit(1, '吨', unit, weights.get(product)) ?? 0) : 1 / piecesIn(unit)
    return (line?.ops ?? []).map((step) =>
      step.speed_unit === 'm_min'
        ? { ...step, meters_per_pcs: each && exact(step.meters_per_pcs / each) }
        : { ...step, speed: exact(step.speed * each) },
    )
  }
}
