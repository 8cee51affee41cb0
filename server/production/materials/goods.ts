/** Goods that a form names by a typed text. */
import { saysSame } from '../../../api/edits'
import type { RoutingStep } from '../../../api/production/structure/routings'
import { HOUR } from '../../../api/times'
import type { Job } from '../../base/jobs'
import type { InCompany } from '../../base/lists'
import { byOwnName } from '../../base/references'
import { refuse } from '../../base/refusal'
import { MATERIALS } from '../../warehouse/masters/materials'
import { stockRows } from '../../warehouse/stock/rows'
import { ROUTINGS } from '../structure/records'
import { finishedGoods } from './recipes/products'
import { SEMI_COST } from './records'

/**
 * Answers with the goods that a typed name or code means. What the company doesn't know yet has an empty code. Of two
 * that share a name, the user has to type the code.
 */
export async function goodsNamed(reading: InCompany) {
  const goods = [
    ...(await stockRows(reading)),
    ...(await MATERIALS.all(reading)),
    ...(await SEMI_COST.all(reading)),
    ...(await finishedGoods(reading)),
  ]
  const names = new Map(goods.toReversed().map(({ sku, name }) => [sku, name]))
  const codes = new Map<string, string[]>()
  for (const [sku, name] of names) codes.set(name, [sku, ...(codes.get(name) ?? [])])

  return (typed: string) => {
    const text = typed.trim()
    if (names.has(text)) return { sku: text, name: names.get(text)! }
    const [sku = '', ...others] = codes.get(text) ?? []
    if (others.length)
      refuse(`有 ${others.length + 1} 种物料叫「${text}」，请改填其编码：${[sku, ...others].join(' 或 ')}`)
    return { sku, name: text }
  }
}

/** The code of a name that only one has; an empty text otherwise. */
async function codesByName(reading: InCompany) {
  const codes = byOwnName([...new Map((await stockRows(reading)).map((row) => [row.sku, row])).values()])
  return (name: string) => codes.get(name)?.sku ?? ''
}

/** The step with the codes that its goods have by now. */
function withCodes(step: RoutingStep, skuOf: (name: string) => string): RoutingStep {
  return {
    ...step,
    outSku: step.outSku || skuOf(step.outName),
    ins: step.ins.map((input) => ({ ...input, sku: input.sku || skuOf(input.name) })),
  }
}

/** What was typed into a routing before the stock knew it gets its code, so that it can be renamed like the rest. */
export const linkTypedGoods: Job = {
  every: HOUR,
  async run({ sql }) {
    for (const { id } of await sql<{ id: number }>`select id from companies`) {
      const change = { sql, session: { company: id } }
      const lacking = (await ROUTINGS.all(change)).filter(({ steps }) =>
        steps.some(({ ins, outName, outSku }) => (outName && !outSku) || ins.some(({ sku }) => !sku)),
      )
      const skuOf = lacking.length ? await codesByName(change) : () => ''
      for (const routing of lacking) {
        const steps = routing.steps.map((step) => withCodes(step, skuOf))
        if (!saysSame(steps, routing.steps)) await ROUTINGS.put(change, { ...routing, steps })
      }
    }
  },
}
