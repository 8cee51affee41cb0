import { type Static, Type } from '@sinclair/typebox'
import type { Device } from './session'

/** A device on which the caller's account is signed in. */
export interface SignInDevice {
  id: string
  dtype: Device['device_type']
  dev_id: string
  dev_name: string
  /** The last sign-in, as 2025-03-05 08:05:00. */
  last_at: string
}

export const Kick = Type.Object({ id: Type.String({ minLength: 1, maxLength: 100 }) })
export type Kick = Static<typeof Kick>

/** The device that stays. */
export const KickOthers = Type.Object({
  dev: Type.String({ maxLength: 100 }),
  dtype: Type.String({ maxLength: 20 }),
})
export type KickOthers = Static<typeof KickOthers>

export interface DevicesApi {
  'GET /auth/devices': { data: { list: SignInDevice[] } }
  'POST /auth/devices/kick': { body: Kick; data: null }
  'POST /auth/devices/kickall': { body: KickOthers; data: { kicked: number } }
}
