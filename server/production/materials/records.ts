/** The lists that other parts of production read or add to. */
import { round } from '../../../api/money'
import { outflowsOf } from '../../../api/production/materials/assembly/rules'
import type { Assembly, Goods, SemiOutput } from '../../../api/production/materials/assembly/line-side'
import { DEMO_COMPANY } from '../../../api/demo'
import { ASSEMBLY_STATES } from '../../../api/production/states'
import { dayText, timeText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import type { Caller } from '../../base/caller'
import { newId } from '../../base/ids'
import { type InCompany, list } from '../../base/lists'
import { demoAssemblyRoutings, demoSemiGoods } from './assembly/demo'

export const read = { module: 'mes' } as const
export const edit = { module: 'mes', edit: true } as const

/** A real company's unit costs follow from its purchase prices. The demonstration's have a price list of their own. */
export const seesUnitCosts = ({ seesPrices, company }: Caller) => seesPrices || company === DEMO_COMPANY

export const SEMI_COST = list('semiCosts', {
  key: 'sku',
  of: ({ name }) => name,
  read,
  hidden: (caller) => (seesUnitCosts(caller) ? [] : ['cost']),
  demo: demoSemiGoods,
})
export const ASSEMBLY_ROUTINGS = list('assemblyRoutings', { key: 'code', read, demo: demoAssemblyRoutings })

/** Only `logOutput` adds to this log, and only `logAssembly` to the next, so that the totals stay true. */
export const SEMI_OUTPUTS = list('semiLogs', { key: 'no', read, of: ({ wo }) => wo, at: ({ date }) => date })
export const ASSEMBLIES = list('assemblies', { key: 'id', read, of: ({ wo }) => wo, at: ({ date }) => date })

export const totalsTables = [
  // The logs grow for ever, so their sums are kept beside them.
  `create table line_side_totals (
    company bigint not null, name text not null, total double precision not null, primary key (company, name))`,
]

type Total = 'semiIn' | 'semiOut' | 'movements' | 'assembled'

async function addToTotals({ sql, session }: InCompany, amounts: Partial<Record<Total, number>>) {
  for (const [name, amount] of Object.entries(amounts)) {
    await sql`insert into line_side_totals (company, name, total) values (${session.company}, ${name}, ${amount})
      on conflict (company, name) do update set total = line_side_totals.total + excluded.total`
  }
}

export async function totalOf({ sql, session }: InCompany, name: Total) {
  const [row] = await sql<{ total: number }>`
    select total from line_side_totals where company = ${session.company} and name = ${name}`
  return round(row?.total ?? 0, 6)
}

export async function logOutput(change: InCompany, output: SemiOutput) {
  await addToTotals(change, { semiIn: output.qty, movements: 1 })
  return SEMI_OUTPUTS.put(change, output)
}

export async function logAssembly(
  change: InCompany,
  entry: Omit<Assembly, 'id' | 'date' | 'at'>,
  now = Date.now(),
) {
  for (const { qty } of outflowsOf(entry)) await addToTotals(change, { semiOut: qty, movements: 1 })
  if (ASSEMBLY_STATES[entry.st].made) await addToTotals(change, { assembled: entry.fg.qty })
  return ASSEMBLIES.put(change, { ...entry, id: newId(), date: dayText(0, now), at: timeText(now) })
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
