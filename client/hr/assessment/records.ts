/** The assessments that the user may see, and the types from which new ones are filled. */
import type { Assessment, AssessType } from '../../../api/hr/assessments'
import { signed, sum } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import { toned } from '../../kit/records'
import { mirror } from '../../shell/requests/mirrors'
import { backTo } from '../../shell/routing/routing'
import { EMPLOYEES } from '../../org/people/employees'

export const ASSESSMENTS = mirror('assess')
export const TEMPLATES = mirror('assessTypes')

/** For whom and how a type is reckoned, with the name that its department has today. */
export function metaOf({ meta }: Pick<AssessType, 'meta'>) {
  const { dept = '全部', deptId = 0, cycle = '月度', base = 100, note = '' } = meta ?? {}
  const today = EMPLOYEES.find((each) => deptId && each.deptId === deptId)?.dept
  return { dept: today ?? dept, cycle, base, note }
}

export const typesInOrder = () => TEMPLATES.toSorted((a, b) => a.order - b.order)

/** Newest first, without the voided ones. */
export const validRecords = (): Assessment[] => ASSESSMENTS.filter(({ st }) => !st).toReversed()
export const isOfThisMonth = ({ date }: Assessment) => date.startsWith(thisMonth())

export const scoreOf = (records: readonly Assessment[]) => sum(records, ({ score }) => score)
export const countOf = (records: readonly Assessment[], result: string) =>
  records.filter((each) => each.result === result).length

/** One record's score. */
export const points = (score: number, unit = ' 分') =>
  toned(signed(score) + unit, score > 0 ? 'green' : 'red')
/** A sum of scores, where 0 is good. */
export const total = (score: number, unit = '') => toned(signed(score) + unit, score >= 0 ? 'green' : 'red')

export const backToList = () => backTo('返回考核', 'vAssess')
