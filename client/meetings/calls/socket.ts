/** The page's one socket for calls and voice rooms. It connects again by itself for as long as the session lasts. */
import { type CallNews, type News, type RoomNews, type Sent, SIGNED_OUT } from '../../../api/meetings/calls'
import { backend } from '../../kit/backend'
import { drawAgain } from '../../kit/following'
import { randomId } from '../../kit/random'
import { endAll } from '../../shell/routing/endings'
import { hasEnded, sessionToken } from '../../shell/requests/rest'

/** Tells this page from the user's other devices and windows. */
const PAGE = randomId()

let socket: WebSocket | undefined
let ready = false
let retry: ReturnType<typeof setTimeout> | undefined

/** Who hears of calls, who of voice rooms, and who of it when a private call takes or gives back the microphone. */
export const hearers: {
  call?: (news: CallNews) => void
  room?: (news: RoomNews) => void
  talk?: (isTalking: boolean) => void
} = {}

export const isReady = () => ready

export function connect() {
  const address = socketAddress()
  if (socket || !address || hasEnded()) return
  clearTimeout(retry)
  try {
    socket = new WebSocket(address)
  } catch {
    retry = setTimeout(connect, 6000)
    return
  }
  socket.addEventListener('message', ({ data }) => (tellHearers(parse(data)), drawAgain()))
  socket.addEventListener('close', ({ code }) => {
    socket = undefined
    ready = false
    if (code === SIGNED_OUT) endAll()
    else retry = setTimeout(connect, 4000)
  })
}

function socketAddress() {
  const token = sessionToken()
  if (!token) return ''
  return new URL(backend(`/ws/call?token=${token}&page=${PAGE}`), location.href).href.replace(/^http/, 'ws')
}

/** While the socket is down, the message is lost. */
export function send(message: Sent) {
  if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message))
}

/** It loads with the socket, since an alarm can't wait for a slow line. */
const urgent = () => import('../../messaging/notices/urgent').catch(() => undefined)

function tellHearers(news?: News) {
  if (typeof news?.t !== 'string') return
  if (news.t === 'ready') {
    ready = true
    void urgent()
  } else if (news.t === 'urgent') void urgent().then((notices) => notices?.showUrgent(news))
  else if (news.t.startsWith('room-')) hearers.room?.(news as RoomNews)
  else hearers.call?.(news as CallNews)
}

function parse(frame: string): News | undefined {
  try {
    return JSON.parse(frame)
  } catch {
    return undefined
  }
}
