import type { AccessSamples } from '../testing/access'

/** The token in a meeting's QR code is the secret of its check-in page. */
export const samples: AccessSamples = { open: ['GET /meet/checkin/:token', 'POST /meet/checkin/:token'] }
