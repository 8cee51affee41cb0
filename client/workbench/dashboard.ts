/** What the company has set up for its workbench, and what waits for the user. */
import type { DataOf } from '../../api/contract'
import { companyKey, device } from '../shell/device'
import { onReload } from '../shell/lists'
import { apiGet, settled } from '../shell/rest'

type Told = DataOf<'GET /dashboard/cfg'>
type Dashboard = Omit<Told, 'industry'> & Partial<Told>

const EMPTY: Dashboard = { layout: null, banners: [], reminders: [], figures: [] }

/** As the back end last told it, so that the workbench stands at once and then changes only where it has to. */
export let DASH: Dashboard = EMPTY

function recall() {
  DASH = { ...EMPTY, ...device.read<Partial<Dashboard>>(companyKey('ly_dashboard'), {}) }
}
recall()
onReload(recall)

/** Asks again. Without an answer, what was known stays. */
export async function dashLoadCfg() {
  const reply = await settled(apiGet('/dashboard/cfg'))
  if (!reply.ok) return
  DASH = reply.data
  // Only what everyone in the company sees: the next user of this device must not read the last one's reminders.
  const { layout, banners, industry } = DASH
  device.write(companyKey('ly_dashboard'), { layout, banners, industry })
}
