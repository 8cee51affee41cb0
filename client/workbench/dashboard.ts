/** What the company has set up for its workbench, and what waits for the user. */
import type { DataOf } from '../../api/contract'
import { sum } from '../../api/money'
import { pause } from '../kit/pause'
import { paintCount } from '../shell/frame/frame'
import { device, personalKey } from '../shell/storage/device'
import { onReload } from '../shell/storage/lists'
import { apiGet, apiPost, settled } from '../shell/requests/rest'
import { here, leaving } from '../shell/routing/routing'

type Loaded = DataOf<'GET /dashboard/cfg'>
type Dashboard = Omit<Loaded, 'industry'> & Partial<Loaded>

const EMPTY: Dashboard = { layout: null, banners: [], waiting: {}, reminders: [], figures: [] }

/** As last loaded, so that the workbench stands at once and nothing moves under a finger but what is new. */
export let DASHBOARD: Dashboard = EMPTY

function recall() {
  DASHBOARD = { ...EMPTY, ...device.read<Partial<Dashboard>>(personalKey('ly_dashboard'), {}) }
}
recall()
onReload(recall)

/** Asks again. Without an answer, what was known stays. */
async function loadDashboard() {
  const reply = await settled(apiGet('/dashboard/cfg'))
  if (!reply.ok) return
  DASHBOARD = reply.data
  device.write(personalKey('ly_dashboard'), DASHBOARD)
  paintCount('todo', sum(Object.values(DASHBOARD.waiting)))
  // The back end answers this with the day's reminder of unconfirmed announcements.
  if (waitingAnnouncements()) void settled(apiPost('/ann/catchup'))
}

export const waitingAnnouncements = () => DASHBOARD.reminders.find(({ view }) => view === 'vAnnList')?.count

/** Draws a workbench as last known, then as it now is; again when its user comes back to a page left open overnight. */
export function drawUpToDate(draw: () => void, loadMore?: () => Promise<void>) {
  const look = async () => {
    const loading = loadDashboard()
    const all = Promise.all([loading, loadMore?.()])
    // A device that knows nothing yet waits a moment, or else the tiles would move away under a finger.
    if (!DASHBOARD.industry) await here(Promise.race([loading, pause(1000)]))
    draw()
    await here(all)
    draw()
  }
  const comeBack = () => void (document.hidden || look())
  document.addEventListener('visibilitychange', comeBack)
  leaving(() => document.removeEventListener('visibilitychange', comeBack))
  return look()
}
