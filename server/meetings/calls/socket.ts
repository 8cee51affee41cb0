/** The socket `/ws/call`: who may connect, and where each message goes. `api/meetings/calls.ts` lists the messages. */
import websocket from '@fastify/websocket'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { WebSocket } from 'ws'
import { type Sent, SIGNED_OUT } from '../../../api/meetings/calls'
import { findCaller, newToken } from '../../base/caller'
import type { Database } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { endLostCalls } from './history'
import { relayCall } from './one-to-one'
import { BEAT, type Relay, type Sender, Switchboard } from './switchboard'
import { freeAbandonedSeats, joinRoom, leaveRoom, relayInRoom } from './voice-rooms'

/** A device that has so many messages waiting is flooding us: joining a full room takes about a hundred. */
const MOST_WAITING = 500

export function serveSignalling(app: FastifyInstance, database: Database) {
  const board = new Switchboard(database)
  const running = new Set<Promise<unknown>>()

  /** The back end stops only after such work has ended. */
  function run(work: Promise<unknown>) {
    const ended = work
      .catch((error) => console.error('signalling', error))
      .finally(() => running.delete(ended))
    running.add(ended)
    return ended
  }

  async function senderOf({ query }: FastifyRequest): Promise<Sender | undefined> {
    const { token, page } = query as Record<string, unknown>
    const caller = await findCaller(database.sql, `Bearer ${String(token)}`)
    return caller && { ...caller, page: typeof page === 'string' && page ? page.slice(0, 64) : caller.token }
  }

  const closings = new Set<() => void>()

  function serve(socket: WebSocket, request: FastifyRequest) {
    const line = newToken()
    let last: Promise<unknown> = Promise.resolve()
    let waiting = 0
    const inTurn = (step: () => Promise<unknown>) => (last = run(last.then(step)))
    /** The session is looked up for each step: it may have ended since the socket was opened. */
    const asSender = (step: (sender: Sender) => Promise<unknown>) =>
      inTurn(async () => {
        const sender = await senderOf(request)
        return sender ? step(sender) : socket.close(SIGNED_OUT)
      })

    void asSender(async (sender) => {
      await board.connect(line, socket, sender)
      socket.send('{"t":"ready"}')
      await board.ring(sender.company, line)
    })
    socket.on('message', (frame) => {
      const message = read(String(frame))
      if (!message) return
      if (++waiting > MOST_WAITING) return socket.terminate()
      void asSender((sender) => board.relay((relay) => route(relay, sender, message))).then(() => waiting--)
    })

    // A phone that lost its network never closes its socket. Pings also keep a proxy from closing a quiet one.
    let answered = true
    socket.on('pong', () => (answered = true))
    const pings = setInterval(() => {
      if (!answered) return socket.terminate()
      answered = false
      socket.ping()
    }, 30_000)

    const close = () => {
      if (!closings.delete(close)) return
      clearInterval(pings)
      socket.terminate()
      void inTurn(() => board.disconnect(line))
    }
    closings.add(close)
    socket.on('close', close)
  }

  const beats = setInterval(() => board.sockets.size && run(tidyUp(board, Date.now())), BEAT).unref()

  app.register(async (scope) => {
    await scope.register(websocket, {
      options: { maxPayload: 64 * 1024 },
      async preClose() {
        clearInterval(beats)
        for (const close of closings) close()
        await Promise.all(running)
      },
    })
    const onRequest = async (request: FastifyRequest) => {
      if (!(await senderOf(request))) refuse('登录已失效，请重新登录', 401)
    }
    scope.get('/ws/call', { websocket: true, onRequest }, serve)
  })
}

async function tidyUp(board: Switchboard, now: number) {
  await board.beat(now)
  await board.relay((relay) => freeAbandonedSeats(relay, now))
  await board.relay((relay) => endLostCalls(relay, now))
}

function route(relay: Relay, sender: Sender, message: Sent) {
  switch (message.t) {
    case 'room-join':
      return joinRoom(relay, sender, message.roomId)
    case 'room-leave':
      return leaveRoom(relay, sender)
    case 'room-sdp':
    case 'room-ice':
      return relayInRoom(relay, sender, message)
    default:
      return relayCall(relay, sender, message)
  }
}

/** The message in a frame, if it is one that the back end can pass on. Descriptions are the devices' to judge. */
function read(frame: string): Sent | undefined {
  try {
    const message = JSON.parse(frame)
    const { t, to, callId, roomId } = message
    const isText = (value: unknown, most: number) => typeof value === 'string' && value.length <= most
    if (t === 'room-leave') return message
    if (t === 'room-join') return isText(roomId, 8) && roomId.length >= 4 ? message : undefined
    if (!Number.isSafeInteger(to)) return undefined
    if (t === 'room-sdp' || t === 'room-ice') return message
    const isOfCall = ['call', 'accept', 'reject', 'busy', 'hangup', 'sdp', 'ice'].includes(t)
    return isOfCall && isText(callId, 100) ? message : undefined
  } catch {
    return undefined
  }
}
