/** What all of purchasing's requests begin with. */
import { instantOf } from '../../api/times'
import type { Caller } from '../base/caller'
import { refuse } from '../base/endpoints'

/** Refuses a caller without the price right. */
export function needPrices({ session }: { session: Caller }) {
  if (!session.seesPrices) refuse('没有权限，请联系管理员开通「金额权限」', 403)
}

/** For a list of which only who has the price right sees anything. */
export const PRICED = { read: 'member', visible: (_: unknown, { seesPrices }: Caller) => seesPrices } as const

/** A date that somebody typed, or `otherwise` for an emptied field. */
export function typedDay(text: string, label: string, otherwise = '') {
  if (text && Number.isNaN(instantOf(text))) refuse(`${label}不是有效日期`)
  return text || otherwise
}

export function refuseFor(fault: string | undefined) {
  if (fault) refuse(fault)
}
