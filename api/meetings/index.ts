/*
 * Joins the meeting centre's endpoint tables into one type; two tables that typed one route
 * differently would fail to compile.
 */
import type { CheckinsApi, RepliesApi } from './attendance'
import type { BookingsApi, RoomsInUseApi } from './bookings'
import type { CallHistoryApi, CallsApi } from './calls'
import type { RoomsApi } from './rooms'
import type { SessionsApi } from './sessions'

export interface MeetingsApi
  extends
    CallsApi,
    CallHistoryApi,
    RoomsApi,
    BookingsApi,
    RoomsInUseApi,
    SessionsApi,
    RepliesApi,
    CheckinsApi {}
