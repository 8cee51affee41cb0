/** Finds the step that a request names. */
import { parseStepCode, stepOfCode } from '../../../api/production/floor/step-codes'
import type { TakenInput } from '../../../api/production/floor/steps'
import type { StepInput } from '../../../api/production/structure/routings'
import { thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { refuse } from '../../base/refusal'
import { ROUTINGS } from '../structure/records'

/** The step of a code. */
export async function findStep(reading: InCompany, text: string) {
  const routing = await ROUTINGS.get(reading, parseStepCode(text)?.rt ?? '')
  return stepOfCode(text, () => routing)
}

export async function stepOf(reading: InCompany, text: string) {
  return (await findStep(reading, text)) ?? refuse('工序不存在')
}

/** The step of a form, and the inputs for which a quantity was entered. */
export async function stepWithInputs(reading: InCompany, form: { code: string; inputs: TakenInput[] }) {
  const found = await stepOf(reading, form.code)
  // The routing may have been edited since the form was opened, and a step may take one material twice.
  const left = [...found.step.ins]
  const inputs = form.inputs
    .filter(({ qty }) => qty > 0)
    .map(({ sku, name, unit, qty }) => {
      const isMeant = (input: StepInput) =>
        (sku ? input.sku === sku : input.name === name) && input.unit === unit
      const at = left.findIndex(isMeant)
      if (at < 0) refuse(`本工序的用料「${name}」刚被修改过，请重新扫码后再提交`)
      return { ...left.splice(at, 1)[0]!, qty }
    })
  return { ...found, inputs }
}

/** The shop floor's numbers carry the whole year: "PL-202612-003". */
export function floorNumber(prefix: string) {
  return (count: number) => `${prefix}-${thisMonth().replace('-', '')}-${padded(count)}`
}
