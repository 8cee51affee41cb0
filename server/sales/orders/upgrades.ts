/** Links what older versions stored by a name alone. */
import { byOwnName } from '../../base/references'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { CUSTOMERS } from '../customers/parties'
import { ORDERS } from './orders'
import { CHAIN_ORDERS } from './records'

/** Some orders named their customer without its id. What has been counted for the customer stays as it is. */
export const linkOrders: Upgrade = async (change) => {
  const customers = byOwnName((await CUSTOMERS.all(change)).map(({ id, n }) => ({ id, name: n })))
  function linked<Row extends { party?: string }>(row: Row, name: string) {
    const party = customers.get(name.trim())?.id
    return row.party || !party ? undefined : { ...row, party }
  }
  await renewRows(change, ORDERS, (order) => linked(order, order.cus))
  await renewRows(change, CHAIN_ORDERS, (order) => linked(order, order.customer_name))
}
