/** The lists that all of production stands on. Workers read a step's rate, since it is what they are paid. */
import { firstWord } from '../../../api/production/orders/rules'
import { type InCompany, list } from '../../base/lists'
import { demoDispatches, demoLines, demoWorkshops } from './demo-lines'
import { demoRoutings } from './demo-routings'

export const ROUTINGS = list('routings', {
  key: 'code',
  held: true,
  read: { module: 'mes' },
  demo: demoRoutings,
})

/** The routing's step at which a work order's operation is done: that of its name, where the product has a routing. */
export async function stepOfOperation(reading: InCompany, prod: string, operation: string) {
  for (const routing of await ROUTINGS.all(reading)) {
    const step = routing.steps.find(({ name }) => name === operation)
    if (step && firstWord(routing.prod) === firstWord(prod)) return { routing, step }
  }
  return undefined
}

// Equipment and the cockpit show lines and workshops too, so every member reads them.
export const WORKSHOPS = list('workshops', { key: 'id', read: 'member', demo: demoWorkshops })
export const LINES = list('lines', { key: 'id', read: 'member', demo: demoLines })

export const LINE_DISPATCHES = list('lineDispatches', {
  key: 'no',
  read: { module: 'mes' },
  of: ({ lineId }) => lineId,
  at: ({ date }) => date,
  demo: demoDispatches,
})
