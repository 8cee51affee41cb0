/** On the day for which somebody has planned the next contact with a customer, whoever keeps that customer is reminded. */
import { ASSIGNING } from '../../../api/sales/customers/duties'
import { dayText } from '../../../api/times'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Waiting } from '../../base/subsystem'
import { turnsOf } from '../../org/people'
import { needsFollow } from './crm-record'
import { CUSTOMERS } from './parties'

/**
 * Gathers the customers to be contacted whoever keeps them; waitingFollows picks out each person's
 * own afterwards. The days are texts that begin with the year, so comparing them as text puts the
 * longest waiting first.
 */
const due = reckonedFrom(['customers'], async (reading) =>
  (await CUSTOMERS.all(reading))
    .filter((customer) => needsFollow(customer, dayText()))
    .sort((a, b) => a.nextFollow.localeCompare(b.nextFollow)),
)

export const waitingFollows: Waiting<'follow'> = {
  type: 'follow',
  icon: '📞',
  name: '客户跟进',
  title: '到了约定的跟进日，联系后请记一条跟进',
  sub: '有客户等你跟进',
  right: 'member',
  // The turns are sorted out before the list is cut to `most`, so other people's customers don't
  // use up the places. Inside the callback `due` is the customer's planned day and hides the
  // function of that name.
  async find(reading, most) {
    const own = await turnsOf(reading, await due(reading), ({ ownerId }) => ownerId, ASSIGNING)
    return firstOf(own, most, ({ id: party, name: customer, contact, nextFollow: due }) => {
      return { party, customer, contact, due }
    })
  },
}
