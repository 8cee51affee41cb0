/** The business lists that the approval centre and the workbench draw from. */
import { LEAVES, OVERTIME, TRANSFERS } from '../../hr/requests'
import { QUOTES } from '../../sales/orders/quotes'
import { loadLists } from '../../shell/mirrors'

/** Loads them behind the first view. A list that the user may not read stays empty. */
export async function loadBusinessLists() {
  await loadLists(LEAVES, OVERTIME, TRANSFERS, QUOTES)
}
