/** The lists that other parts of production read or add to. */
import { outflowsOf } from '../../../api/production/materials/assembly/rules'
import type { Assembly, Goods } from '../../../api/production/materials/assembly/line-side'
import { DEMO_COMPANY } from '../../../api/demo'
import { ASSEMBLY_STATES } from '../../../api/production/states'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { together } from '../../../api/warehouse/units'
import type { Caller } from '../../base/caller'
import { newId } from '../../base/database'
import { type InCompany, list } from '../../base/lists'
import { momentOf } from '../../base/same-event'
import { demoAssemblyRoutings, demoSemiGoods } from './assembly/demo'

export const read = { module: 'mes' } as const
export const edit = { module: 'mes', edit: true } as const

/** A real company's unit costs follow from its purchase prices. The demonstration's have a price list of their own. */
export const seesUnitCosts = ({ seesPrices, company }: Caller) => seesPrices || company === DEMO_COMPANY

export const SEMI_COST = list('semiCosts', {
  key: 'sku',
  of: ({ name }) => name,
  read,
  seesAll: seesUnitCosts,
  othersSee: 'sku name',
  demo: demoSemiGoods,
})
export const ASSEMBLY_ROUTINGS = list('assemblyRoutings', { key: 'code', read, demo: demoAssemblyRoutings })

export const SEMI_OUTPUTS = list('semiLogs', { key: 'no', read, of: ({ wo }) => wo, at: ({ date }) => date })
export const ASSEMBLIES = list('assemblies', { read, of: ({ wo }) => wo, at: ({ date }) => date })

const cameIn = SEMI_OUTPUTS.derived(({ qty, unit }) => ({ qty, unit }))
const wentOut = ASSEMBLIES.derived((entry) => {
  const [semis, made] = [outflowsOf(entry), ASSEMBLY_STATES[entry.st].made ? [entry.fg] : []]
  const amounts = (goods: readonly Goods[]) => goods.map(({ qty, unit }) => ({ qty, unit }))
  return { semis: amounts(semis), made: amounts(made) }
})

/** What has ever come into the line-side store and left it, in how many movements, and what was assembled. */
export async function lineSideTotals(reading: InCompany) {
  const [outputs, entries] = [await cameIn(reading), await wentOut(reading)]
  const semis = entries.flatMap((entry) => entry.semis)
  const assembled = together(entries.flatMap(({ made }) => made))
  return { in: together(outputs), out: together(semis), count: outputs.length + semis.length, assembled }
}

export const logAssembly = (
  change: InCompany,
  entry: Omit<Assembly, 'id' | 'date' | 'at'> & { id?: number },
  at = momentOf(change),
) => ASSEMBLIES.put(change, { id: newId(), ...entry, date: at.slice(0, 10), at })

/** The report was a mistake, and what it took lies at the line again. */
export async function dropStepIssues(change: InCompany, report: string) {
  // They belong to no work order.
  const own = (await ASSEMBLIES.all(change, { of: '—' })).filter(({ no }) => no === `PK-${report}`)
  for (const { id } of own) await ASSEMBLIES.remove(change, id)
}

/** Logs that a reported step took a semi-finished good from the line-side store. The caller books the stock. */
export function logStepIssue(
  change: InCompany,
  { report, step, by, semi }: { report: string; step: string; by: string; semi: Goods },
) {
  const { sku, name, qty, unit } = semi
  return logAssembly(change, {
    no: `PK-${report}`,
    wo: '—',
    semi: { sku, name, qty, unit },
    fg: { sku: '', name: `工序领用 → ${step}`, qty, unit },
    toWh: LINE_STORE,
    by,
    st: '工序领用',
    items: [{ sku, name, qty, unit, from: LINE_STORE }],
    pickSemi: [{ name, qty, unit }],
    pickAux: [],
  })
}
