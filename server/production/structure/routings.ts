/** Saving a routing. It sets what workers are paid, so only supervisors may. */
import { routingFault } from '../../../api/production/structure/routing-drafts'
import { RoutingForm, type RoutingsApi, type RoutingStep } from '../../../api/production/structure/routings'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { declared } from '../../base/edits'
import { endDutyAt } from '../floor/duty'
import { ASM_BOM, SEMI_COST } from '../materials/records'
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
      const steps: RoutingStep[] = []
      for (const [at, step] of form.steps.entries()) {
        const output =
          step.outKind === 'none'
            ? { outName: '', outSku: '', outQty: 0, outUnit: '' }
            : { outSku: step.outSku || (await registeredSku(change, step.outName)) }
        steps.push({ seq: at + 1, ...step, name: checkedName(step.name, '工序名'), ...output })
      }
      const { code, prod } = await ROUTINGS.put(change, {
        code: before?.code ?? (await ROUTINGS.newKey(change, (count) => `RT-${padded(count, 2)}`)),
        prod: checkedName(form.prod, '产品名称'),
        unit: form.unit,
        base: form.base,
        lineId: before?.lineId,
        steps,
      })
      if (before) await endDutyAt(change, code, before.steps.slice(steps.length))
      await audit(change, '工艺路线配置', `${prod} ${steps.length}道工序`)
      return { code }
    },
  },
}

/** The code under which a semi-finished or finished good of that name is known; empty when there is none. */
async function registeredSku(reading: InCompany, name: string) {
  const [semi] = await SEMI_COST.all(reading, { of: name })
  return (semi ?? (await ASM_BOM.all(reading)).find((good) => good.name === name))?.sku ?? ''
}
