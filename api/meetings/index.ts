export interface MeetingsApi {}
