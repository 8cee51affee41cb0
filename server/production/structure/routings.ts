/** Saving a routing. It sets what workers are paid, so only supervisors may. */
import { PLANNING } from '../../../api/production/duties'
import { isEdit } from '../../../api/edits'
import type { Stamps } from '../../../api/lists'
import { routingFault } from '../../../api/production/structure/routing-drafts'
import { type Piecework, priceAsked } from '../../../api/production/structure/piece-rates'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import {
  ByCode,
  type Routing,
  RoutingForm,
  type RoutingsApi,
  type RoutingStep,
  type StepInput,
} from '../../../api/production/structure/routings'
import { Saving } from '../../../api/schemas'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { ended } from '../../org/endings'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit } from '../../warehouse/stock/units'
import { checkedName } from '../../org/people'
import { endDutyAt } from '../floor/duty'
import { goodsNamed } from '../materials/goods'
import { keepPrices, standardOperations } from './former-prices'
import { correctRates } from './mistyped-rates'
import { tieToLines } from './line-steps'
import { ROUTINGS } from './records'

/**
 * An edit is merged into the stored routing and a new form is taken as declared, then both run
 * through the same course. The form, the units and the prices are checked before former prices are
 * kept and the routing is put. Rates, lines, duties and dispatched work follow the put, because
 * they are brought in line with the code, product and steps it returns.
 */
export const routings: Endpoints<RoutingsApi> = {
  'POST /route/save': {
    right: PLANNING,
    body: Saving(ByCode.properties, RoutingForm),
    async run(change, body) {
      const before = isEdit(body)
        ? ((await ROUTINGS.get(change, body.code)) ?? refuse('工艺不存在'))
        : undefined
      const form: RoutingForm & Partial<Stamps> = isEdit(body)
        ? edited<RoutingForm>(RoutingForm, before!, body)
        : declared(RoutingForm, body)
      const fault = routingFault(form)
      if (fault) refuse(fault)
      // An edit that leaves the steps alone takes over the stored steps and `lastStep` as they
      // are. Units and prices are then not checked again, and no former prices are kept.
      const isKept = isEdit(body) && !body.now.steps
      const { steps: made, lastStep } = isKept ? before! : await stepsOf(change, form.steps, before)
      if (!isKept) for (const input of made.flatMap(({ ins }) => ins)) await checkUnit(change, input)
      for (const step of isKept ? [] : made) await checkPrice(change, { routing: form, step })
      if (before && !isKept) await keepPrices(change, before.code, before.steps)
      // Steps are compared by id, so one that was only renamed or moved isn't lost. Where the
      // steps were kept, `made` is the stored list and nothing is lost.
      const lost = before?.steps.filter(({ id }) => !made.some((step) => step.id === id)) ?? []
      // The list grows over the saves: a step that was dropped two edits ago still stands in it,
      // followed by those dropped now.
      const removed = [...(before?.removed ?? []), ...lost]
      const routing = await ROUTINGS.put(change, {
        ...form,
        code: before?.code ?? (await ROUTINGS.newKey(change, (count) => `RT-${padded(count, 2)}`)),
        prod: checkedName(form.prod, '产品名称'),
        steps: made,
        removed: removed.length ? removed : undefined,
        lastStep,
      })
      const { code, prod, steps } = routing
      if (before) await correctRates(change, { rt: code, prod, before: before.steps, now: steps })
      await tieToLines(change, routing)
      await endDutyAt(change, code, lost)
      for (const { id, name } of lost) {
        const text = `「${prod}」的工艺不再有「${name}」`
        await ended(change, 'step', { rt: code, id }, { title: '⛔ 工序已取消', text, kind: '派工' })
      }
      await audit(change, '工艺路线配置', `${prod} ${steps.length}道工序`)
      return { code }
    },
  },
}

/** Paper that is kept in sheets is never issued in reams: nobody would know how many sheets these are. */
async function checkUnit(change: InCompany, input: StepInput) {
  // An input without a `sku` has no stock row to be measured against, so its unit passes
  // unchecked.
  const row = input.sku ? await stockRowOf(change, input.sku) : undefined
  if (row) await inStockUnit(change, input, row)
}

/** Where a step names no price, the one of the company's library has to fit the unit in which it counts. */
async function checkPrice(change: InCompany, at: Required<Piecework>['at'] & { step: RoutingStep }) {
  const work = { at, name: at.step.name }
  const asked = priceAsked(work, stepUnit(at.routing, at.step), await standardOperations(change))
  if (asked) refuse(`${asked.why}\n请填写该工序每${asked.unit}的工价`)
}

/** The steps as they were entered. Each keeps its id, so that its records and printed codes go on meaning it. */
async function stepsOf(
  change: InCompany,
  entered: RoutingForm['steps'],
  before?: Routing,
): Promise<Pick<Routing, 'steps' | 'lastStep'>> {
  const goods = await goodsNamed(change)
  // Holds the ids nobody has claimed yet. `delete` answers true just once for each, so an unknown
  // or repeated id gets a new number: with ids 1 and 2 stored and `lastStep` 2, entered ids 2, 2
  // and none become 2, 3 and 4.
  const ids = new Set(before?.steps.map(({ id }) => id))
  // Counts on from the highest number ever given, not from the steps that are left. If step 3 of
  // three is dropped, the next new one is 4, so old records of 3 can't come to mean it.
  let lastStep = before?.lastStep ?? 0
  const steps = entered.map((step, at): RoutingStep => {
    // A chosen `outSku` is taken with its name as entered; a name that was merely typed is looked
    // up among the goods.
    const output = step.outSku ? { sku: step.outSku, name: step.outName } : goods(step.outName)
    return {
      ...step,
      id: step.id && ids.delete(step.id) ? step.id : ++lastStep,
      seq: at + 1,
      name: checkedName(step.name, '工序名'),
      ...(step.outKind === 'none'
        ? { outName: '', outSku: '', outQty: 0, outUnit: '' }
        : { outName: output.name, outSku: output.sku }),
      ins: step.ins.map((input) => (input.sku ? input : { ...input, ...goods(input.name) })),
    }
  })
  return { steps, lastStep }
}
