/** Saving a routing. It sets what workers are paid, so only supervisors may. */
import { routingFault } from '../../../api/production/structure/routing-drafts'
import { RoutingForm, type RoutingsApi, type RoutingStep } from '../../../api/production/structure/routings'
import { type Endpoints, refuse } from '../../base/endpoints'
import { padded } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { declared } from '../../base/edits'
import { endDutyAt } from '../floor/duty'
import { goodsNamed } from '../materials/goods'
import { tieToLines } from './line-steps'
import { ROUTINGS } from './records'

export const routings: Endpoints<RoutingsApi> = {
  'POST /route/save': {
    right: { role: 'manager' },
    body: RoutingForm,
    async run(change) {
      const form = declared(RoutingForm, change.body)
      const fault = routingFault(form)
      if (fault) refuse(fault)
      const before = form.code ? await ROUTINGS.unchanged(change, form.code, form.rev) : undefined
      const goods = await goodsNamed(change)
      const kept = new Set(before?.steps.map(({ id }) => id))
      let lastStep = before?.lastStep ?? 0
      const steps: RoutingStep[] = []
      for (const [at, step] of form.steps.entries()) {
        const output = step.outSku ? { sku: step.outSku, name: step.outName } : goods(step.outName)
        steps.push({
          ...step,
          // A step keeps its id, so that its records and printed codes go on meaning it.
          id: step.id && kept.delete(step.id) ? step.id : ++lastStep,
          seq: at + 1,
          name: checkedName(step.name, '工序名'),
          ...(step.outKind === 'none'
            ? { outName: '', outSku: '', outQty: 0, outUnit: '' }
            : { outName: output.name, outSku: output.sku }),
          ins: step.ins.map((input) => (input.sku ? input : { ...input, ...goods(input.name) })),
        })
      }
      const routing = await ROUTINGS.put(change, {
        code: before?.code ?? (await ROUTINGS.newKey(change, (count) => `RT-${padded(count, 2)}`)),
        prod: checkedName(form.prod, '产品名称'),
        unit: form.unit,
        base: form.base,
        lineId: before?.lineId,
        steps,
        lastStep,
      })
      await tieToLines(change, routing)
      const { code, prod } = routing
      if (before)
        await endDutyAt(
          change,
          code,
          before.steps.filter(({ id }) => kept.has(id)),
        )
      await audit(change, '工艺路线配置', `${prod} ${steps.length}道工序`)
      return { code }
    },
  },
}
