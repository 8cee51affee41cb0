/** Routings, workshops, lines and line dispatches as this page sees them. The process log is read by `windowOf`. */
import { mirror } from '../../shell/requests/mirrors'

// The device keeps the routings, so that a step's code can be scanned where there is no network.
export const ROUTINGS = mirror('routings', { copy: 'ly_routings_v2' })
export const WORKSHOPS = mirror('workshops')
export const LINES = mirror('lines')

export const routingOf = (code: string) => ROUTINGS.by('code').get(code)
export const workshopOf = (id: string) => WORKSHOPS.by('id').get(id)
export const lineOf = (id: string) => LINES.by('id').get(id)
