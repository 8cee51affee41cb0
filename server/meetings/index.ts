import type { MeetingsApi } from '../../api/meetings'
import type { Subsystem } from '../base/subsystem'

export const meetings: Subsystem<MeetingsApi> = { endpoints: {} }
