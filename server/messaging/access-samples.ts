import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  // Friends belong to the person, in whichever company they work.
  across: [
    'GET /friend/list',
    'POST /friend/accept',
    'POST /friend/reject',
    'GET /friend/msgs',
    'POST /friend/msg',
  ],
}
