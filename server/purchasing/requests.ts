/** Checks that many of purchasing's requests make. */
import { instantOf } from '../../api/times'
import { refuse } from '../base/endpoints'

/** A date that somebody typed, or `otherwise` for an emptied field. */
export function typedDay(text: string, label: string, otherwise = '') {
  if (text && Number.isNaN(instantOf(text))) refuse(`${label}不是有效日期`)
  return text || otherwise
}

export function refuseFor(fault: string | undefined) {
  if (fault) refuse(fault)
}
