/** The lists that all of production stands on. Workers read a step's rate, since it is what they are paid. */
import { list } from '../../base/lists'
import { demoDispatches, demoLines, demoWorkshops } from './demo-lines'
import { demoRoutings } from './demo-routings'

export const ROUTINGS = list('routings', {
  key: 'code',
  held: true,
  read: { module: 'mes' },
  demo: demoRoutings,
})

// Equipment and the cockpit show lines and workshops too, so every member reads them.
export const WORKSHOPS = list('workshops', { read: 'member', demo: demoWorkshops })
export const LINES = list('lines', { read: 'member', demo: demoLines })

export const LINE_DISPATCHES = list('lineDispatches', {
  key: 'no',
  read: { module: 'mes' },
  of: ({ lineId }) => lineId,
  at: ({ date }) => date,
  demo: demoDispatches,
})
