/** The customers and suppliers that the user may see: as a manager all of them, else as owner or collaborator. */
import type { Party, PartyKind } from '../../../api/sales/customers/parties'
import { ask } from '../../kit/dialogs'
import { dotted } from '../../kit/page'
import { type Mirror, mirror } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet, settled } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { KIND_WORD } from './party-details'

export const CUSTOMERS = mirror('customers', { copy: 'ly_cust_v2' })
const SUPPLIERS = mirror('suppliers', { copy: 'ly_supp_v1' })

export const partiesOf = (kind: PartyKind) =>
  (kind === 'customer' ? CUSTOMERS : SUPPLIERS) as unknown as Mirror<Party>

/** The totals and the first records, or nothing without a network. */
export async function topOf(kind: PartyKind) {
  const asked = settled(apiGet(`/archive/totals?kind=${kind}`))
  const [top] = await ready(
    [],
    asked.then(({ data }) => ({ ok: true as const, data })),
  )
  return top
}

/** Every record of the kind, for a picker: also those that the user may not open. */
export const loadDirectory = (kind: PartyKind) => settled(apiGet(`/archive/directory?kind=${kind}`))

/** Asks before a second record gets the name of another; true when there is none, or when the user means it. */
export async function isNamedOnPurpose(kind: PartyKind, name: string) {
  const { data = [] } = await here(loadDirectory(kind))
  const same = data.filter((each) => each.name.trim() === name.trim())
  if (!same.length) return true
  const others = same.map(({ id, contact, tel, label }) => label ?? dotted(id, contact, tel)).join('、')
  return ask(`已有同名的${KIND_WORD[kind]}：${others}\n仍要新增「${name.trim()}」吗？`, '仍要新增')
}
