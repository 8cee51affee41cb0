/**
 * What these screens read of subsystems that keep no such records yet. Connect each here when they do: until then it
 * answers nothing, and the screens say that it isn't connected.
 */
import type { Reply } from '../../../api/contract'

const none = async (): Promise<Reply<undefined>> => ({ ok: true, data: undefined })

/** How many records the production's quality log has. */
export const countQualityRecords: () => Promise<Reply<number | undefined>> = none
