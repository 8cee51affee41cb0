/** The numbers by which bookings and meetings are stored and sent. */

/** The numbers by which a booking tells how it stands. Those up to `confirmed` hold their hours. */
export const BOOKING = { waiting: 0, confirmed: 1, refused: 2, cancelled: 3 } as const
export type BookingStatus = (typeof BOOKING)[keyof typeof BOOKING]

/** The numbers by which a meeting tells how its host left it. The time of day says the rest. */
export const SESSION = { open: 1, ended: 2, cancelled: 3 } as const
export type SessionStatus = (typeof SESSION)[keyof typeof SESSION]
