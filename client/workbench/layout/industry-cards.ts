/** The ways that a company of this industry uses most, at the head of the workbench. */
import { type Act, card, type View } from '../../kit/page'
import { type CardAction, isCardAction, navKey } from '../../../api/workbench/card-actions'
import type { IndustryHome } from '../../../api/workbench/workbench'
import { tiles } from '../../kit/records'
import { INDUSTRY } from '../../shell/words/industry'
import { worded } from '../../shell/words/industry-words'
import { show, to } from '../../shell/routing/routing'
import { mayOpen } from '../../shell/routing/screen-rights'
import { isDemoCompany } from '../../shell/storage/lists'
import { VIEWS } from '../../shell/routing/views'

/** Cards whose action isn't allowed, or whose screen the user may not open, are left out; without any, so is the section. */
export function industryCards(industry: IndustryHome | undefined): View {
  const shown = (industry?.cards ?? []).flatMap(({ icon, name, act }) => {
    const open = opening(act)
    return open ? { icon, label: industry!.ownCards ? name : worded(name), open } : []
  })
  // The demonstration prints, on devices of whatever industry.
  const name = isDemoCompany() && INDUSTRY !== 'print' ? '' : industry?.name
  return shown.length > 0 && card(`${name || '行业'} · 专用`, tiles(shown))
}

type Named<Act> = Act extends `${infer Name}()` ? Name : never

/** What a tap on the card does. The stored text is only ever compared, never run. */
export function opening(act: string): Act {
  const key = navKey(act)
  if (key) return Object.hasOwn(VIEWS, key) ? to(VIEWS[key]!) : undefined
  if (!isCardAction(act)) return undefined
  const screen = act.slice(0, -2) as Named<CardAction>
  const records = isDemoCompany() ? undefined : COMPANY_RECORDS[screen]
  return records ? records() : to(screen)
}

/** The device's own lists have these names too. In a real company, a card leads to what its colleagues see. */
const COMPANY_RECORDS: { [Screen in Named<CardAction>]?: () => Act } = {
  vSchedHome: () => to('vWorkOrders'),
  vMatHome: () => to('vStock'),
  vQCHome: () => to('vQCInsp'),
  vFinHome: () => (mayOpen('vWhDetail') ? openGoodsStore : undefined),
  vSemiHome: () => to('vStock'),
}

/** The stock's rules come with its screens, so the workbench needn't wait for them. */
async function openGoodsStore() {
  const { GOODS_STORE } = await import('../../../api/warehouse/rules')
  return show('vWhDetail', GOODS_STORE)
}
