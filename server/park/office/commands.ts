/** What a user's action means for a device of each type, and what it makes of the device's state. */
import type { Control, DeviceState } from '../../../api/park/office'
import { type Action, type DeviceType, type Mode, MODES } from '../../../api/park/office/catalogue'
import { refuse } from '../../base/endpoints'
import type { Command, Reading } from '../../outside/office/driver'
import { panelKey } from './devices'

export type Order = Omit<Control, 'id'>

const POWER = ['on', 'off'] as const
const ACTIONS_OF: Record<DeviceType, readonly Action[]> = {
  switch: POWER,
  socket: POWER,
  projector: POWER,
  light: [...POWER, 'bright', 'ct'],
  multi_switch: [...POWER, 'key'],
  fan: [...POWER, 'speed'],
  curtain: [...POWER, 'pos', 'stop'],
  ac: [...POWER, 'temp', 'mode'],
  // Whether "on" would lock or open a door is anybody's guess.
  lock: ['lock'],
  sensor: [],
  camera: [],
}

const RANGES = { bright: [1, 100], ct: [2700, 6500], speed: [1, 3], pos: [0, 100], temp: [16, 30] } as const

export function commandsFor(
  type: DeviceType,
  { keys = [] }: DeviceState,
  { action, value, key }: Order,
): Command[] {
  if (!ACTIONS_OF[type].includes(action))
    refuse(type === 'lock' ? '门锁请到「智能办公设备」里上锁或开锁' : '该设备不支持这项操作')
  switch (action) {
    case 'on':
    case 'off': {
      const on = action === 'on'
      if (type === 'curtain') return [{ fn: 'pos', value: on ? 100 : 0 }]
      if (type === 'multi_switch') return keys.map((_, key) => ({ fn: 'key', key, value: on }))
      return [{ fn: 'onoff', value: on }]
    }
    case 'key':
      return key !== undefined && keys[key]
        ? [{ fn: 'key', key, value: !keys[key].on }]
        : refuse('没有这个按键')
    case 'stop':
      return [{ fn: 'stop' }]
    case 'lock':
      return typeof value === 'boolean' ? [{ fn: 'lock', value }] : refuse('请指明上锁还是开锁')
    case 'mode':
      return Object.hasOwn(MODES, String(value))
        ? [{ fn: 'mode', value: value as Mode }]
        : refuse('没有这种模式')
    default: {
      if (!/^-?\d+(\.\d+)?$/.test(String(value))) refuse('数值格式不正确')
      const [least, most] = RANGES[action]
      return [{ fn: action, value: Math.min(most, Math.max(least, Math.round(Number(value)))) }]
    }
  }
}

/** What a device reads once it has obeyed. */
export function effectOf(command: Command): Reading {
  const { fn, value } = command
  if (fn === 'onoff') return { on: value }
  if (fn === 'lock') return { locked: value }
  if (fn === 'key') return { keys: Object.assign([], { [command.key]: value }) }
  return fn === 'stop' ? {} : { [fn]: value }
}

/** A panel is on while one of its keys is, and a curtain while it is open: the store's cards have only one switch. */
export function stateAfter(
  type: DeviceType,
  before: DeviceState,
  { keys: pressed = [], ...rest }: Reading,
): DeviceState {
  const state = { ...before, ...rest }
  if (type === 'curtain') state.on = (state.pos ?? 0) > 0
  if (type === 'multi_switch') {
    const keys = before.keys ?? []
    const length = Math.max(keys.length, pressed.findLastIndex((on) => on !== undefined) + 1)
    state.keys = Array.from({ length }, (_, at) => ({
      ...(keys[at] ?? panelKey(at)),
      on: pressed[at] ?? keys[at]?.on ?? false,
    }))
    state.on = state.keys.some(({ on }) => on)
  }
  return state
}
