import { BUYERS, PAYING } from '../../../api/purchasing/duties'
import type { Acting } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { whoSeesTo } from '../../org/people'

/** Whoever buys and whoever pays hear of it, each of them once, but not the caller. */
export async function tellBuyersAndPayers(change: Acting, title: string, text: string, po: string) {
  const people = [...(await whoSeesTo(change, BUYERS)), ...(await whoSeesTo(change, PAYING))]
  const others = people.filter((id) => id !== change.session.user)
  await notify(change, others, title, text, '采购单', po)
}
