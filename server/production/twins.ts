/** Two planners who hand out the same work at the same time. */
import type { StepDispatch } from '../../api/production/floor/step-dispatches'
import { refuse } from '../base/refusal'

/** Refuses a dispatch where one of the same work was made after the newest that the form's user has seen. */
export function refuseTwin(alike: readonly Pick<StepDispatch, 'no' | 'by'>[], known?: string) {
  const twin =
    known !== undefined && alike.find(({ no }) => no.localeCompare(known, 'en', { numeric: true }) > 0)
  if (twin) refuse(`刚有人派过同样的工作：${twin.no}（派工人 ${twin.by}），请核对后再派工`)
}
