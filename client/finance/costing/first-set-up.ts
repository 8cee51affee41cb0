import { device } from '../../shell/storage/device'
import { myIndustry, may, state } from '../../shell/session/user'
import { apiGet, sessionToken, settled } from '../../shell/requests/rest'
import { show, isOpen } from '../../shell/routing/routing'

/**
 * Opens the set-up of cost accounting where a factory hasn't finished it, for somebody who may finish it. It takes only
 * the workbench's place: who came by a link or has opened a screen since keeps that screen.
 */
export async function offerSetUp() {
  if (device.get('ly_wiz_later') === '1' || !sessionToken() || state.role === 'staff' || !may('fin.edit'))
    return
  const reply = await settled(apiGet('/cost/config'))
  if (!reply.ok || reply.data.config.wizard_done || !may('fin.edit')) return
  if (isOpen('vDashboard') && myIndustry() !== 'shop') await show('vInitWiz', true)
}
