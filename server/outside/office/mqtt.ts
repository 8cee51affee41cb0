/**
 * Devices behind an MQTT broker. A command is a JSON object of one field on `{prefix}/{id}/set`; the device confirms
 * it by telling the same field on `{prefix}/{id}`.
 */
import { isIPv6 } from 'node:net'
import type { MqttClient } from 'mqtt'
import { Refusal, refuse } from '../../base/endpoints'
import { allowedAddress } from '../addresses'
import { type Command, type Driver, functionOf, readingOf, type Settings } from './driver'

const PATIENCE = 4000
/** How long a device has to confirm a command. */
const CONFIRMATION = 1500

type Message = Record<string, unknown>

export const mqtt: Driver = {
  check: checkTopic,

  send: ({ dev_id, codes }, command, settings) =>
    talk(settings, async (client) => {
      const topic = topicOf(settings, dev_id)
      const [usual, value] = fieldOf(command)
      const field = codes[functionOf(command)] ?? usual
      // A broker may let us publish and not listen.
      await client.subscribeAsync(topic).catch(() => {})
      // A retained message is older than the command.
      const confirmed = heard(client, (message, retained) => !retained && isSame(message[field], value))
      await client.publishAsync(`${topic}/set`, JSON.stringify({ [field]: value }), { qos: 1 })
      return (await confirmed) ? undefined : 'unconfirmed'
    }),

  read: ({ dev_id, codes }, settings) =>
    talk(settings, async (client) => {
      const waiting = heard(client, () => true)
      await client.subscribeAsync(topicOf(settings, dev_id))
      const answer = await waiting
      if (!answer) return undefined
      const of = (name: string, usual: string) => answer[codes[name] ?? usual]
      const is = (value: unknown, yes: string, no: string) =>
        value === yes || value === no ? value === yes : undefined
      return readingOf({
        on: is(of('onoff', 'state'), 'ON', 'OFF'),
        locked: is(of('lock', 'state'), 'LOCK', 'UNLOCK'),
        keys: [1, 2, 3, 4, 5, 6].map((key) => is(of(`key${key}`, `state_l${key}`), 'ON', 'OFF')),
        bright: of('bright', 'brightness_percent'),
        pos: of('pos', 'position'),
        temp: of('temp', 'temperature'),
        hum: of('hum', 'humidity'),
        battery: answer.battery,
      })
    }),
}

export const testMqtt = (settings: Settings) => talk(settings, async () => 'MQTT Broker 连接成功')

export function checkTopic(part: string) {
  if (/[#+\p{Cc}]|^\$/u.test(part)) refuse('MQTT 主题不能包含 # 或 +，也不能以 $ 开头')
}

const topicOf = ({ mqtt_prefix }: Settings, dev_id: string) =>
  `${mqtt_prefix.replace(/\/+$/, '') || 'home'}/${dev_id}`

function fieldOf(command: Command): [field: string, value: unknown] {
  const { fn, value } = command
  if (fn === 'onoff') return ['state', value ? 'ON' : 'OFF']
  if (fn === 'key') return [`state_l${command.key + 1}`, value ? 'ON' : 'OFF']
  if (fn === 'lock') return ['state', value ? 'LOCK' : 'UNLOCK']
  if (fn === 'stop') return ['state', 'STOP']
  const fields = {
    bright: 'brightness_percent',
    ct: 'kelvin',
    speed: 'speed',
    pos: 'position',
    temp: 'temperature',
    mode: 'mode',
  }
  return [fields[fn], value]
}

/** A fan may tell its speed as "3", and a switch that it is "on". */
const isSame = (answer: unknown, value: unknown) =>
  String(answer).toUpperCase() === String(value).toUpperCase()

/** The first message that fits, or nothing when none comes in time. */
function heard(client: MqttClient, fits: (message: Message, retained: boolean) => boolean) {
  return new Promise<Message | undefined>((done) => {
    setTimeout(done, CONFIRMATION, undefined).unref()
    client.on('message', (_, payload, { retain }) => {
      try {
        const message = JSON.parse(payload.toString())
        if (message && fits(message, retain)) done(message)
      } catch {
        // Whatever else is published there isn't meant for us.
      }
    })
  })
}

/** Connects for one exchange. Nothing waits in a queue, so a command that failed can't go out later. */
async function talk<T>(
  { mqtt_url, mqtt_user, mqtt_pass }: Settings,
  work: (client: MqttClient) => Promise<T>,
) {
  if (!mqtt_url) refuse('未配置 MQTT Broker 地址，请先到「接入设置」填写')
  const url = new URL(mqtt_url)
  const secure = url.protocol === 'mqtts:'
  const host = await allowedAddress(url.hostname)
  const client = (await import('mqtt')).default.connect({
    protocol: secure ? 'mqtts' : 'mqtt',
    host,
    servername: isIPv6(host) || host === url.hostname ? undefined : url.hostname,
    port: Number(url.port) || (secure ? 8883 : 1883),
    username: mqtt_user || undefined,
    password: (mqtt_user && mqtt_pass) || undefined,
    reconnectPeriod: 0,
  })
  let timer: NodeJS.Timeout | undefined
  try {
    return await new Promise<T>((answer, fail) => {
      timer = setTimeout(fail, PATIENCE + CONFIRMATION, new Error('late'))
      client.on('error', fail).on('close', () => fail(new Error('closed')))
      client.once('connect', () => void work(client).then(answer, fail))
    })
  } catch (error) {
    if (error instanceof Refusal) throw error
    const isLogin = [4, 5].includes((error as { code: number }).code)
    return refuse(isLogin ? 'MQTT Broker 拒绝了用户名或密码' : `无法连接 MQTT Broker ${url.host}`)
  } finally {
    clearTimeout(timer)
    client.end(true)
  }
}
