import { toldApart } from '../../api/namesakes'
import type { Vendor } from '../../api/warehouse/vendors'
import { loadLists, mirror } from '../shell/requests/mirrors'

/** The supplier master. */
export const VENDORS = mirror('vendors')

/** The suppliers as a field's choices. Namesakes differ by category, phone and id. */
export function vendorChoices() {
  const marks = ({ cat, phone = '', id }: Vendor) => {
    const [end] = /\d{4}$/.exec(phone) ?? []
    return [cat, end && `尾号 ${end}`, id].filter(Boolean).join(' · ')
  }
  return [...toldApart(VENDORS, ({ name }) => name, marks)].map(([{ id }, name]) => [id, name] as const)
}

/** The suppliers' names by id, for tables that set them side by side: a name that two have is followed by the id. */
export function namesApart() {
  const names = toldApart(
    VENDORS,
    ({ name }) => name,
    ({ id }) => id,
  )
  return new Map([...names].map(([{ id }, name]) => [id, name]))
}

/**
 * Loads the suppliers' present names for a screen that is also for people without the right to them:
 * `ready([MATERIALS], vendorNames())`. They see the names of the records.
 */
export async function vendorNames() {
  await loadLists(VENDORS)
  return { ok: true, data: null } as const
}

/** The present name of a record's supplier. */
export const vendorName = ({ vid = '', vendor }: { vid?: string; vendor: string }) =>
  VENDORS.by('id').get(vid)?.name ?? vendor
