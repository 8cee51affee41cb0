/*
 * Gathers calls, rooms, bookings and meetings into one subsystem object, with no logic of its own.
 * Requests reach the joined endpoints, while tables, jobs, waiting lists, reminders and the
 * signalling hook are handed over under their own keys. Parts that react to events raised
 * elsewhere are listed under `hears`.
 */
import { joined } from '../../api/joined'
import type { MeetingsApi } from '../../api/meetings'
import type { Subsystem } from '../base/subsystem'
import { callHistory, callHistoryTables, oldCallRecords } from './calls/history'
import { ice } from './calls/ice'
import { forgetOldCalls } from './calls/one-to-one'
import { serveSignalling } from './calls/socket'
import { callsTables } from './calls/switchboard'
import { checkins } from './centre/checkins'
import { bookingsTables, bookingDuty } from './centre/booking-records'
import { bookingReminders, bookings, waitingBookings, bookingOfMeeting } from './centre/bookings'
import { demoMeetings } from './centre/demo'
import { replies, waitingGuests } from './centre/replies'
import { rooms, roomsTables } from './centre/rooms'
import { roomsInUse } from './centre/rooms-in-use'
import { sessionsTables } from './centre/session-records'
import { comingMeetings, sessions, meetingDuty } from './centre/sessions'

/**
 * Calling off a meeting in `sessions` reports an end of kind 'meeting', which is what `recordEnds`
 * listens for. `meetingDuty` hands a leaving host's open meetings that aren't over to a successor.
 */
export const meetings: Subsystem<MeetingsApi> = {
  endpoints: joined(ice, callHistory, rooms, bookings, roomsInUse, sessions, replies, checkins),
  tables: {
    calls: callsTables,
    callHistory: callHistoryTables,
    meetingRooms: roomsTables,
    meetingBookings: bookingsTables,
    meetingSessions: sessionsTables,
  },
  demo: { meetings: demoMeetings },
  jobs: { bookingReminders, forgetOldCalls, oldCallRecords },
  waiting: [waitingBookings, waitingGuests],
  reminders: [comingMeetings],
  attach: serveSignalling,
  hears: {
    recordEnds: [bookingOfMeeting],
    personLeaves: [meetingDuty, bookingDuty],
  },
}
