import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  // The token in a meeting's QR code is the secret of its check-in page.
  open: ['GET /meet/checkin/:token', 'POST /meet/checkin/:token'],
  edits: {
    'POST /meet/session/save': async (call) => {
      const texts = { title: '例会', mtype: '', location: '', online_url: '', agenda: '', note: '' }
      const lists = { attendees: [], agenda_items: [], materials: [] }
      const times = { start_at: '2026-01-05 09:00', end_at: '', booking_id: 0 }
      const meeting = { ...texts, ...lists, ...times, mform: 'offline', seat_mode: 'free' }
      return { ...(await call('POST /meet/session/save', meeting)).data, fields: ['location', 'note'] }
    },
  },
}
