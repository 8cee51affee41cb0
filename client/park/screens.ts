/*
 * Joins the screens of the park's four areas with three of its own, whose modules load when their
 * import function is called.
 */
import { joined } from '../../api/joined'
import { screens as access } from './access/screens'
import { screens as cameras } from './cameras/screens'
import { screens as fire } from './fire/screens'
import { screens as office } from './office/screens'

export { hooks } from './office/screens'

export const screens = joined(access, cameras, fire, office, {
  vPark: () => import('./home'),
  vStoreCost: () => import('./store/costs'),
  vStoreStock: () => import('./store/stock'),
})
