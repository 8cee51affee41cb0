/** A flow's conditions note whom they name, and so go on meaning them whatever they are called later. */
import { namedBy, namesFiler, namesFilersDept, needsFigure } from '../../../api/approval/conditions'
import type { Condition, Field } from '../../../api/approval/model'
import { EMPTY } from '../../../api/approval/templates'
import type { Who } from '../../../api/org/who'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { departmentNames } from '../../org/department-ids'
import { colleagues, theOneCalled } from '../../org/typed-names'
import { partiesOf } from '../documents/names-in-fields'

/** Answers a function that does so for one condition. A name that nobody bears is refused: it could never hold. */
export async function notingNames(reading: InCompany, flowType: string) {
  const people = await colleagues(reading)
  const departments = [...(await departmentNames(reading))].map(([id, name]) => ({ id, name }))
  const partners = { 客户: await partiesOf(reading, '客户'), 供应商: await partiesOf(reading, '供应商') }
  const refuseFault = (fault: string) => refuse(`「${flowType}」的流程条件有误\n${fault}`)

  return (saved: Condition, fields: readonly Field[] = []): Condition => {
    const { people: notedPeople, depts: notedDepartments, parties: notedPartners, ...condition } = saved
    const type = fields.find(({ l }) => l === condition.field)?.t
    if (type === '客户' || type === '供应商') {
      const parties = partnersNamed(condition, partners[type], notedPartners)
      return parties.length ? { ...condition, parties } : condition
    }
    if (needsFigure(condition)) return condition
    if (namesFiler(condition) || type === '人员') {
      const find = (name: string) => theOneCalled(people, name)
      const missing = (name: string) => refuseFault(`没有叫「${name}」的同事`)
      return {
        ...condition,
        people: whoIsNamed(condition, { all: people, noted: notedPeople, find, missing }),
      }
    }
    if (namesFilersDept(condition) || type === '部门') {
      const find = (name: string) => departments.find((each) => each.name === name)
      const missing = (name: string) => refuseFault(`部门「${name}」不存在`)
      const depts = whoIsNamed(condition, { all: departments, noted: notedDepartments, find, missing })
      return { ...condition, depts }
    }
    return condition
  }
}

/** Partners of one name are all meant, and so is one who is named only in part. */
function partnersNamed<Partner extends { name: string }>(
  condition: Condition,
  all: readonly Partner[],
  noted: readonly Partner[] = [],
) {
  return namedBy(condition).flatMap((name) => {
    const isNamed = (each: Partner) =>
      condition.op === '包含' ? each.name.includes(name) : each.name === name
    const notedBefore = noted.filter(isNamed)
    return notedBefore.length ? notedBefore : all.filter(isNamed)
  })
}

interface Search<Each> {
  all: readonly Each[]
  /** Whom the condition has noted before, by the names that it has for them. */
  noted?: readonly Each[]
  find(name: string): Each | undefined
  missing(name: string): never
}

function whoIsNamed<Each extends Who>(
  condition: Condition,
  { all, noted = [], find, missing }: Search<Each>,
) {
  const names = namedBy(condition).filter((name) => name && name !== EMPTY)
  return names.flatMap((name) => {
    const one = noted.find((each) => each.name === name) ?? find(name)
    if (one) return { ...one, name }
    // A part of a name means all who bear it now, whatever they are called later.
    const bearers = [...all, ...noted].filter((each) => condition.op === '包含' && each.name.includes(name))
    if (!bearers.length) missing(name)
    return [...new Map(bearers.map((each) => [each.id || each.emp, each])).values()]
  })
}
