/** The lists that other parts of production read or add to. */
import { outflowsOf } from '../../../api/production/materials/assembly/rules'
import type { Assembly, Goods, SemiOutput } from '../../../api/production/materials/assembly/line-side'
import { DEMO_COMPANY } from '../../../api/demo'
import { ASSEMBLY_STATES } from '../../../api/production/states'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { type Amount, together } from '../../../api/warehouse/units'
import type { Caller } from '../../base/caller'
import { newId } from '../../base/database'
import { type InCompany, list } from '../../base/lists'
import { momentOf } from '../../base/twins'
import { madeIn } from '../../base/made-in'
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

/** These logs change only by the functions below, so that their totals stay true. */
export const SEMI_OUTPUTS = list('semiLogs', { key: 'no', read, of: ({ wo }) => wo, at: ({ date }) => date })
export const ASSEMBLIES = list('assemblies', { read, of: ({ wo }) => wo, at: ({ date }) => date })

export const totalsTables = madeIn(
  2,
  // The logs grow for ever, so their sums are kept beside them, each unit by itself.
  `create table line_side_totals (
    company bigint not null, name text not null, unit text not null, total double precision not null,
    primary key (company, name, unit))`,
)

type Total = 'semiIn' | 'semiOut' | 'movements' | 'assembled'

async function addToTotal({ sql, session }: InCompany, name: Total, { qty, unit }: Amount, times: 1 | -1) {
  await sql`insert into line_side_totals (company, name, unit, total)
    values (${session.company}, ${name}, ${unit}, ${times * qty})
    on conflict (company, name, unit) do update set total = line_side_totals.total + excluded.total`
}

export async function totalOf({ sql, session }: InCompany, name: Total) {
  return together(
    await sql<Amount>`select unit, total as qty from line_side_totals
      where company = ${session.company} and name = ${name}`,
  )
}

export async function movements(reading: InCompany) {
  const [count] = await totalOf(reading, 'movements')
  return count?.qty ?? 0
}

const MOVEMENT = { qty: 1, unit: '' }

async function countOutput(change: InCompany, output: SemiOutput, times: 1 | -1 = 1) {
  await addToTotal(change, 'semiIn', output, times)
  await addToTotal(change, 'movements', MOVEMENT, times)
}

async function countAssembly(
  change: InCompany,
  entry: Pick<Assembly, 'st' | 'semi' | 'items' | 'fg'>,
  times: 1 | -1 = 1,
) {
  for (const semi of outflowsOf(entry)) {
    await addToTotal(change, 'semiOut', semi, times)
    await addToTotal(change, 'movements', MOVEMENT, times)
  }
  if (ASSEMBLY_STATES[entry.st].made) await addToTotal(change, 'assembled', entry.fg, times)
}

export async function logOutput(change: InCompany, output: SemiOutput) {
  await countOutput(change, output)
  return SEMI_OUTPUTS.put(change, output)
}

export async function logAssembly(
  change: InCompany,
  entry: Omit<Assembly, 'id' | 'date' | 'at'> & { id?: number },
  at = momentOf(change),
) {
  await countAssembly(change, entry)
  return ASSEMBLIES.put(change, { id: newId(), ...entry, date: at.slice(0, 10), at })
}

export async function dropOutput(change: InCompany, output: SemiOutput) {
  await SEMI_OUTPUTS.remove(change, output.no)
  await countOutput(change, output, -1)
}

export async function dropAssembly(change: InCompany, assembly: Assembly) {
  await ASSEMBLIES.remove(change, assembly.id)
  await countAssembly(change, assembly, -1)
}

/** The report was a mistake, and what it took lies at the line again. */
export async function dropStepIssues(change: InCompany, report: string) {
  // They belong to no work order.
  const own = (await ASSEMBLIES.all(change, { of: '—' })).filter(({ no }) => no === `PK-${report}`)
  for (const issue of own) await dropAssembly(change, issue)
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
