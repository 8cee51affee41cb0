/** Door controllers that the back end calls. Hikvision's open and hand over their records by ISAPI. */
import { randomUUID } from 'node:crypto'
import { timeText } from '../../api/times'
import { refuse } from '../base/endpoints'
import { fetchTyped } from './addresses'
import { fetchSignedIn } from './digest'

export interface Controller {
  ip: string
  port: number
  username: string
  password: string
}

/** Refuses unless something answers by HTTP there. */
export async function reachController(controller: Controller) {
  await fetchTyped(addressOf(controller, '/'))
}

/** Returns only when the controller has said that it opened the door. */
export async function openHikvisionDoor(controller: Controller) {
  const reply = await fetchSignedIn(
    addressOf(controller, '/ISAPI/AccessControl/RemoteControl/door/1'),
    controller,
    {
      method: 'PUT',
      headers: { 'content-type': 'application/xml' },
      body: '<RemoteControlDoor><cmd>open</cmd></RemoteControlDoor>',
    },
  )
  if (!reply.ok || !/<statusCode>\s*1\s*</.test(await reply.text())) refuse('设备没有确认开门')
}

/** The controller's kinds of events that are passages: by card, card and code, finger or face. */
const PASSED = [1, 2, 38, 75]
const DENIED = [6, 7, 8, 9, 39, 76]
const PAGE = 30
/** One call reads at most this many events; the next one goes on from the newest of them. */
const MOST = 6000

interface AcsEvent {
  minor: number
  time: string
  serialNo?: number
  cardNo?: string
  employeeNoString?: string
  cardReaderNo?: number
  attendanceStatus?: string
}

export async function hikvisionPassages(controller: Controller, since: string) {
  const address = addressOf(controller, '/ISAPI/AccessControl/AcsEvent?format=json')
  const [startTime, endTime] = [since, timeText()].map((time) => `${time.replace(' ', 'T')}+08:00`)
  const search = { searchID: randomUUID(), maxResults: PAGE, major: 5, minor: 0, startTime, endTime }
  const events: AcsEvent[] = []
  while (events.length < MOST) {
    const reply = await fetchSignedIn(address, controller, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ AcsEventCond: { ...search, searchResultPosition: events.length } }),
    })
    const answer = (await reply.json().catch(() => null)) as {
      AcsEvent?: { responseStatusStrg?: string; InfoList?: AcsEvent[] }
    } | null
    const { responseStatusStrg, InfoList } = answer?.AcsEvent ?? refuse('设备没有返回通行记录')
    if (!Array.isArray(InfoList) || !InfoList.length) break
    events.push(...InfoList)
    if (responseStatusStrg !== 'MORE') break
  }
  return events.filter(isPassage).map(passageOf)
}

function isPassage(event: AcsEvent | null) {
  return event && [...PASSED, ...DENIED].includes(event.minor) && Date.parse(event.time) > 0
}

function passageOf({ minor, time, serialNo, cardNo = '', employeeNoString = '', ...event }: AcsEvent) {
  // Where the person didn't choose, the reader tells: the even ones hang on the inner side.
  const isOut = event.attendanceStatus?.endsWith?.('Out') || Number(event.cardReaderNo) % 2 === 0
  return {
    event: `${time} ${serialNo ?? `${cardNo} ${employeeNoString}`}`,
    at: timeText(Date.parse(time)),
    card_no: String(cardNo),
    job_no: String(employeeNoString),
    direction: isOut ? ('out' as const) : ('in' as const),
    result: PASSED.includes(minor) ? ('pass' as const) : ('deny' as const),
  }
}

function addressOf({ ip, port }: Controller, path: string) {
  if (!ip) refuse('没有填写设备 IP')
  if (!/^([\w.-]+|[\da-f]*:[\da-f]*:[\da-f:.]*)$/i.test(ip)) refuse('设备 IP 格式不正确')
  return `${port === 443 ? 'https' : 'http'}://${ip.includes(':') ? `[${ip}]` : ip}:${port}${path}`
}
