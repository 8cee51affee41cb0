import type { CheckinsApi, RepliesApi } from './attendance'
import type { BookingsApi } from './bookings'
import type { CallsApi } from './calls'
import type { RoomsApi } from './rooms'
import type { SessionsApi } from './sessions'

export interface MeetingsApi extends CallsApi, RoomsApi, BookingsApi, SessionsApi, RepliesApi, CheckinsApi {}
