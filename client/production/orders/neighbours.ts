/**
 * What these screens read of subsystems that keep no such records yet. Connect each here when they do: until then it
 * answers nothing, and the screens say that it isn't connected.
 */
import type { Reply } from '../../../api/contract'

const none = async (): Promise<Reply<undefined>> => ({ ok: true, data: undefined })

export interface Equipment {
  devices: { id: string; name: string; st: string }[]
  /** The maintenance plans; `dev` is a device's id. */
  plans: { dev: string; st: string }[]
}

/** The device ledger and its maintenance plans. */
export const loadEquipment: () => Promise<Reply<Equipment | undefined>> = none
