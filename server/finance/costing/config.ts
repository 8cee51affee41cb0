/** The costing settings, and the wizard's line. */
import {
  adviceOf,
  type CostConfig,
  type CostIndustry,
  departures,
  PRESETS,
} from '../../../api/finance/costing/choices'
import { ByCostIndustry, type ConfigApi, ConfigChange, CostLine } from '../../../api/finance/costing/config'
import type { Endpoints } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { kwhPriceOf, setKwhPrice } from '../../production/structure/factories'
import { declared } from '../../base/edits'
import { CONFIG, FINANCE, FINANCE_EDIT, LINE, ONLY } from './records'

export const settings: Endpoints<ConfigApi> = {
  'GET /cost/config': {
    right: FINANCE,
    async run(reading) {
      const config = await configOf(reading)
      return { config, diff: departures(config) }
    },
  },

  'POST /cost/config': {
    right: FINANCE_EDIT,
    body: ConfigChange,
    async run(change) {
      const config = await changeConfig(change, declared(ConfigChange, change.body))
      await audit(change, '成本核算配置', PRESETS[config.industry].label)
      return { diff: departures(config) }
    },
  },

  'POST /cost/config/apply-preset': {
    right: FINANCE_EDIT,
    body: ByCostIndustry,
    async run(change) {
      const { industry } = change.body
      await changeConfig(change, { industry, ...adviceOf(industry) })
      await audit(change, '套用成本核算推荐配置', PRESETS[industry].label)
      return null
    },
  },

  'POST /cost/wizard/line': {
    right: FINANCE_EDIT,
    body: CostLine,
    async run(change) {
      const { line, ops } = declared(CostLine, change.body)
      const name = checkedName(line.name, '产线名称')
      await LINE.put(change, { id: ONLY, line: { ...line, name }, ops })
      await audit(change, '成本核算建产线', `${name} ${ops.length} 道工序`)
      return { ops: ops.length }
    },
  },

  'POST /cost/wizard/done': {
    right: FINANCE_EDIT,
    async run(change) {
      await changeConfig(change, { wizard_done: true })
      return null
    },
  },
}

/** Until a company has saved its own settings, it has those that its industry is advised. */
export async function configOf(reading: InCompany): Promise<CostConfig> {
  const energy_price = await kwhPriceOf(reading)
  const stored = await CONFIG.get(reading, ONLY)
  if (stored) {
    const { id: _id, rev: _rev, demo: _demo, ...config } = stored
    return { ...config, energy_price }
  }
  const industry = await industryOf(reading)
  return { industry, ...adviceOf(industry), wip_method: 'none', wizard_done: false, energy_price }
}

async function changeConfig(change: InCompany, changes: Partial<CostConfig>) {
  const config = { ...(await configOf(change)), ...changes }
  const { energy_price, ...own } = config
  await CONFIG.put(change, { id: ONLY, ...own })
  if ('energy_price' in changes) await setKwhPrice(change, energy_price)
  return config
}

async function industryOf({ sql, session }: InCompany): Promise<CostIndustry> {
  const [company] = await sql<{
    industry: string
  }>`select industry from companies where id = ${session.company}`
  const code = company?.industry ?? ''
  return code === 'metal' ? 'machine' : Object.hasOwn(PRESETS, code) ? (code as CostIndustry) : 'general'
}

export const lineSteps = async (reading: InCompany) => (await LINE.get(reading, ONLY))?.ops ?? []
