/** What every way of reaching an office device has in common. The guide page tells installers what goes over the wire. */
import type { DeviceState, IntegrationsFields } from '../../../api/park/office'
import { type DeviceType, type Mode, MODES } from '../../../api/park/office/catalogue'
import { Refusal, refuse } from '../../base/endpoints'

/** A company's integration settings, with the secrets in the clear. */
export type Settings = IntegrationsFields

export interface Target {
  type: DeviceType
  dev_id: string
  /** The device's own names for our functions: `onoff`, `bright`, `key1`, … */
  codes: Record<string, string | number | undefined>
}

export type Command =
  | { fn: 'onoff' | 'lock'; value: boolean }
  | { fn: 'key'; value: boolean; key: number }
  | { fn: 'bright' | 'ct' | 'speed' | 'pos' | 'temp'; value: number }
  | { fn: 'mode'; value: Mode }
  | { fn: 'stop'; value?: undefined }

/** What a device tells of itself. Its keys are known by their position alone. */
export type Reading = Omit<DeviceState, 'keys'> & { keys?: (boolean | undefined)[] }

export interface Driver {
  /** Refuses an address that can't be one of this protocol. */
  check?(dev_id: string): unknown
  /** Answers when the device has obeyed, and refuses when it hasn't. 'unconfirmed' means that nobody can tell. */
  send(target: Target, command: Command, settings: Settings): Promise<Reading | 'unconfirmed' | void>
  /** The present state; nothing when the device has none to tell. Refuses when it can't be reached. */
  read?(target: Target, settings: Settings): Promise<Reading | undefined>
}

/**
 * The protocol has no words for the command, or the other side has answered that it wasn't carried out. That doesn't
 * make the device offline.
 */
export class NotDone extends Refusal {
  constructor(msg: string) {
    super(msg, 200)
  }
}

/** The name under which a DP map knows the command. Keys count from 1 there, as on a panel. */
export const functionOf = (command: Command) => (command.fn === 'key' ? `key${command.key + 1}` : command.fn)

export async function jsonOf(response: Response, who: string): Promise<any> {
  return (
    (await response.json().catch(() => undefined)) ??
    refuse(`${who}的回复无法识别（HTTP ${response.status}）`)
  )
}

/** Takes from a peer's message only the fields that we know, and only values of their kind. */
export function readingOf(answer: Record<string, unknown> | null | undefined): Reading {
  const reading: Reading = {}
  for (const name of ['bright', 'ct', 'speed', 'pos', 'temp', 'hum', 'battery'] as const)
    if (Number.isFinite(answer?.[name])) reading[name] = answer![name] as number
  for (const name of ['on', 'locked'] as const)
    if (typeof answer?.[name] === 'boolean') reading[name] = answer[name]
  if (typeof answer?.mode === 'string' && Object.hasOwn(MODES, answer.mode))
    reading.mode = answer.mode as Mode
  if (Array.isArray(answer?.keys))
    reading.keys = answer.keys.slice(0, 12).map((on) => (typeof on === 'boolean' ? on : undefined))
  return reading
}
