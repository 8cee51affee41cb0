/** Finds the step and the worker that a request names. */
import { isWorking } from '../../../api/org/employee-rules'
import type { Stamps } from '../../../api/lists'
import { bareName } from '../../../api/names'
import { parseStepCode, stepCode } from '../../../api/production/floor/rules'
import type { Worker } from '../../../api/production/floor/steps'
import { thisMonth } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { employeesOf } from '../../org/employees'
import { activeMembers, memberById } from '../../org/people'
import { ROUTINGS } from '../structure/records'

/** The step of a code, with the code as it is printed: "…-01" and "…-1" are one step. */
export async function findStep(reading: InCompany, text: string) {
  const named = parseStepCode(text)
  const routing = named && (await ROUTINGS.get(reading, named.rt))
  const step = routing?.steps[named!.index]
  return routing && step && { routing, step, code: stepCode(routing.code, step.seq) }
}

export async function stepOf(reading: InCompany, text: string) {
  return (await findStep(reading, text)) ?? refuse('工序不存在')
}

/** The step of a form, and the inputs for which a quantity was entered. */
export async function stepWithInputs(
  reading: InCompany,
  form: { code: string; rev: number; inputs: number[] },
) {
  const found = await stepOf(reading, form.code)
  // The quantities go by position, so they only fit the routing that the form showed.
  if (found.routing.rev !== form.rev) refuse('这条工艺刚被修改过，请重新扫码后再提交')
  const inputs = found.step.ins.map((input, at) => ({ ...input, qty: form.inputs[at] ?? 0 }))
  return { ...found, inputs: inputs.filter(({ qty }) => qty > 0) }
}

/** Marks the fields that a record copies from demonstration steps, so that devices show both in the same words. */
export function copiedFrom({ demo }: Stamps, ...fields: string[]) {
  return demo === true || demo?.includes('steps') ? fields : undefined
}

export const workerId = (user: number) => `u${user}`

/** The members, then the employees without an account who haven't left: all, or those of one department. */
export async function workersOf(reading: InCompany, dept?: string): Promise<Worker[]> {
  const belongs = (person: { dept: string }) => dept === undefined || person.dept === dept
  const members = (await activeMembers(reading)).filter(belongs)
  const employees = (await employeesOf(reading.sql, reading.session.company)).filter(belongs)
  return [
    ...members.map(({ id, name }) => ({ id: workerId(id), name })),
    ...employees
      .filter((each) => !each.userId && isWorking(each))
      .map(({ no, name }) => ({ id: `e${no}`, name })),
  ].map(({ id, name }) => ({ id, name: bareName(name) || name }))
}

export async function workerOf(reading: InCompany, id: string, missing = '请选择报工人'): Promise<Worker> {
  // Most workers are members, and a member is found without reading every employee.
  const member = /^u[1-9]\d{0,14}$/.test(id) && (await memberById(reading, Number(id.slice(1))))
  if (member) return { id, name: bareName(member.name) || member.name }
  return (await workersOf(reading)).find((worker) => worker.id === id) ?? refuse(missing)
}

/** The shop floor's numbers carry the whole year: "PL-202612-003". */
export function floorNumber(prefix: string) {
  return (count: number) => `${prefix}-${thisMonth().replace('-', '')}-${padded(count)}`
}
