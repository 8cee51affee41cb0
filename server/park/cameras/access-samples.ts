import type { AccessSamples } from '../../testing/access'

export const samples: AccessSamples = {
  // Players and images send no session; the key in the address can't be guessed.
  open: ['GET /park/cam/hls/:key/:file', 'GET /park/cam/picture/:key'],
}
