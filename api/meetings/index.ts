import type { CheckinsApi, RepliesApi } from './attendance'
import type { BookingsApi } from './bookings'
import type { CallHistoryApi, CallsApi } from './calls'
import type { RoomsApi } from './rooms'
import type { SessionsApi } from './sessions'

export interface MeetingsApi
  extends CallsApi, CallHistoryApi, RoomsApi, BookingsApi, SessionsApi, RepliesApi, CheckinsApi {}
