/** Modbus TCP. A device is a holding register, "ip:port/slave/register"; its DP map names the registers of further functions. */
import { MODES } from '../../../api/park/office/catalogue'
import { refuse } from '../../base/endpoints'
import { allowedAddress } from '../addresses'
import { type Command, type Driver, functionOf, type Target, NotDone } from './driver'

/**
 * Milliseconds for one request; `talk` allows twice as much for connecting and all the work
 * together.
 */
const PATIENCE = 3000

export const modbus: Driver = {
  check: placeOf,

  async send(target, command) {
    const register = registerOf(target, command)
    // A mode is written as its position in `MODES`, so reordering that table changes what devices
    // receive. Booleans become 1 or 0, and `stop`, which has no value, writes 1.
    const value =
      command.fn === 'mode' ? Object.keys(MODES).indexOf(command.value) : Number(command.value ?? 1)
    await talk(target.dev_id, (client) => client.writeRegister(register, value))
  },

  async read(target) {
    const { type, dev_id, codes } = target
    // A mapped register wins. Otherwise it is the device's own plus the offset, so a sensor at
    // register 0 has its temperature in 0 and its humidity in 1.
    const at = (name: string, offset = 0) => Number(codes[name] ?? placeOf(dev_id).register + offset)
    return talk(dev_id, async (client) => {
      const read = async (register: number) =>
        (await client.readHoldingRegisters(register, 1)).buffer.readInt16BE()
      // Transmitters count in tenths.
      if (type === 'sensor')
        return { temp: (await read(at('temp'))) / 10, hum: (await read(at('hum', 1))) / 10 }
      if (type === 'curtain') return { pos: await read(at('pos')) }
      if (type === 'lock') return { locked: (await read(at('lock'))) !== 0 }
      if (type === 'multi_switch') return { keys: [(await read(at('key1'))) !== 0] }
      return { on: (await read(at('onoff'))) !== 0 }
    })
  },
}

function placeOf(dev_id: string) {
  const [, host = '', ...numbers] = /^([\w.-]+)(?::(\d+))?\/(\d+)\/(\d+)$/.exec(dev_id) ?? []
  // Only the port may be missing in an address that matches, and it becomes 502. An address that
  // doesn't match leaves all three at 0, which the next test refuses.
  const [port = 0, slave = 0, register = 0] = numbers.map((text) => Number(text ?? 502))
  if (!port || port > 65535 || !slave || slave > 255 || register > 65535)
    refuse('Modbus 地址应为 ip:port/从站/寄存器，如 192.168.1.60:502/1/0')
  return { host, port, slave, register }
}

function registerOf({ dev_id, codes }: Target, command: Command) {
  const own = placeOf(dev_id).register
  // Keys lie in a row: with the device at register 10, the third key (`key` 2) is 12. Functions
  // outside this list get NaN and so need a mapping, lest they overwrite the main register.
  const usual =
    command.fn === 'key' ? own + command.key : ['onoff', 'pos', 'lock'].includes(command.fn) ? own : NaN
  const register = Number(codes[functionOf(command)] ?? usual)
  if (Number.isInteger(register) && register >= 0 && register <= 65535) return register
  throw new NotDone(`请在 DP 映射里填写该功能的寄存器，如 {"${functionOf(command)}":${own + 1}}`)
}

type Client = InstanceType<typeof import('modbus-serial').default>

async function talk<T>(dev_id: string, work: (client: Client) => Promise<T>): Promise<T> {
  const { host, port, slave } = placeOf(dev_id)
  // The connection goes to the address returned here, not to the name, so the name isn't resolved
  // a second time.
  const ip = await allowedAddress(host)
  const client = new (await import('modbus-serial')).default()
  client.setID(slave)
  client.setTimeout(PATIENCE)
  // An `error` event without a listener would be thrown and could end the process.
  client.on('error', () => {})
  let timer: NodeJS.Timeout | undefined
  // Bounds the whole exchange, since the client's own timeout starts anew with each request.
  const late = new Promise<never>((_, fail) => (timer = setTimeout(fail, 2 * PATIENCE, new Error('late'))))
  try {
    return await Promise.race([client.connectTCP(ip, { port }).then(() => work(client)), late])
  } catch (error) {
    const { modbusCode } = error as { modbusCode?: number }
    // An exception code means that the device answered and declined, so it isn't offline.
    // Everything else, `late` included, counts as no response.
    if (modbusCode) throw new NotDone(`Modbus 设备拒绝了请求（异常码 ${modbusCode}）`)
    return refuse(`Modbus 设备 ${host}:${port} 没有响应`)
  } finally {
    clearTimeout(timer)
    client.destroy(() => {})
  }
}
