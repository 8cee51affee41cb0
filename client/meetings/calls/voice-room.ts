/** "多人会议": up to six colleagues talk in a room that they find by its code. Each is connected to every other. */
import { type IceServer, ROOM_SEATS, type RoomNews } from '../../../api/meetings/calls'
import { html, button, card, note, toast } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { drawAgain } from '../../kit/following'
import { section } from '../../kit/form'
import { capture, stopTracks } from '../../kit/media'
import { kpi, kpis, row, rows, tintedIcon } from '../../kit/records'
import { Timers } from '../../kit/timers'
import { endings } from '../../shell/routing/endings'
import { drawPage, leaving, passOver, show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { touchSession } from '../../shell/ways-in/lockout'
import { clockText } from '../../../api/times'
import { namedRound } from '../on-device/call-controls'
import { trackSwitch } from './controls'
import { iceServers, Peer } from './peers'
import { hearers, isReady, send } from './socket'

export function vMeetHome() {
  const join = (event: SubmitEvent) => {
    event.preventDefault()
    return joinByCode(new FormData(event.target as HTMLFormElement).get('code') as string)
  }
  const steps = [
    '发起会议后，把房间号发给同事',
    '同事输入房间号即可加入',
    '支持 6 人同时说话',
    '建议戴耳机，避免回声',
  ]
  drawPage(
    { back: ['返回', () => show('vChatList')], title: '多人会议' },
    section(
      '',
      note('最多 6 人同时语音，无需加好友'),
      button('＋ 发起新会议', createRoom, 'main'),
      html`<form class="search-line" @submit=${join}>
        <input
          class="search"
          name="code"
          maxlength="8"
          placeholder="输入房间号加入"
          aria-label="房间号"
          autocomplete="off"
          autocapitalize="characters"
        />
        <button class="btn">加入</button>
      </form>`,
    ),
    card(
      '使用说明',
      steps.map((step, at) => note(`${at + 1}. ${step}`)),
    ),
  )
}

/** Without I, O, 0 and 1, which look alike. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

function createRoom() {
  const code = Array.from(crypto.getRandomValues(new Uint8Array(6)), (byte) => ALPHABET[byte % 32])
  return show('vMeetVideo', code.join(''))
}

function joinByCode(typed: string) {
  const code = typed.trim().toUpperCase()
  return code.length < 4 ? say('请输入正确的房间号') : show('vMeetVideo', code)
}

interface VoiceRoom {
  roomId: string
  /** 0 until the back end has admitted the user. */
  me: number
  peers: Map<number, { link: Peer; name: string }>
  local?: MediaStream
  servers: IceServer[]
  line: string
  /** While a private call has the microphone: whether the room gets it back switched on. */
  wasHeard?: boolean
}

let currentRoom: VoiceRoom | undefined
const timers = new Timers()

/** The user is in the room for as long as this screen is shown. */
export async function vMeetVideo(roomId: string): Promise<void> {
  const room: VoiceRoom = (currentRoom = { roomId, me: 0, peers: new Map(), servers: [], line: '正在加入…' })
  passOver()
  leaving(leaveRoom)
  endings.add(goHome)
  draw(room)
  if (!isReady()) return say('通话服务未连接，请稍候重试')

  const asked = iceServers()
  const local = await capture({ audio: true })
  if (currentRoom !== room) return stopTracks(local)
  if (!local) return giveUp('无法访问麦克风，请允许权限')
  room.local = local
  room.servers = await asked
  if (currentRoom !== room) return
  // Someone who joins much later needs a TURN credential that still holds.
  timers.every(20 * 60_000, async () => (room.servers = await iceServers()))
  send({ t: 'room-join', roomId })
  drawAgain()
}

/** Nobody is heard while the next screen loads. */
const goHome = (): Promise<void> => (leaveRoom(), show('vMeetHome'))

async function giveUp(reason: string) {
  await show('vChatList')
  await say(reason)
}

function leaveRoom() {
  if (!currentRoom) return
  send({ t: 'room-leave' })
  for (const { link } of currentRoom.peers.values()) link.close()
  stopTracks(currentRoom.local)
  timers.stop()
  currentRoom = undefined
  endings.delete(goHome)
}

hearers.room = (news) => {
  const room = currentRoom
  // Until the admission, whatever else arrives was meant for a room that the user has left.
  if (!room?.local || !(room.me || news.t === 'room-joined' || news.t === 'room-full')) return
  follow(room, news)
}

/** The room must not overhear a private call. */
hearers.talk = (isTalking) => {
  const microphone = currentRoom?.local?.getAudioTracks()[0]
  if (!currentRoom || !microphone) return
  if (isTalking) {
    currentRoom.wasHeard = microphone.enabled
    microphone.enabled = false
  } else {
    microphone.enabled = currentRoom.wasHeard ?? microphone.enabled
  }
  drawAgain()
}

/** Who joins makes an offer to each member, and they answer. */
function follow(room: VoiceRoom, news: RoomNews) {
  switch (news.t) {
    case 'room-joined': {
      room.me = news.me
      room.line = `已加入 · 上限 ${news.max ?? ROOM_SEATS} 人`
      for (const { uid, name } of news.members)
        linkTo(room, uid, name)
          .offer()
          .catch(() => {})
      const tick = (seconds: number) => {
        // Listening to somebody counts as work, so the session doesn't end for idleness.
        if (room.peers.size) touchSession()
        room.line = `通话中 ${clockText(seconds)} · ${room.peers.size + 1} 人在会`
        drawAgain()
      }
      return void timers.seconds(tick)
    }
    case 'room-sdp':
      return void linkTo(room, news.from, news.fromName).take(news)
    case 'room-ice':
      return void room.peers.get(news.from)?.link.take(news)
    case 'room-left':
      room.peers.get(news.uid)?.link.close()
      room.peers.delete(news.uid)
      if (news.uid !== room.me) return
      toast('你已在其他设备上加入会议')
      return void goHome()
    case 'room-full':
      return void giveUp('会议已满（最多 6 人）')
  }
}

/** The connection to a member, which is made when there is none. */
function linkTo(room: VoiceRoom, to: number, name = '同事') {
  const member = room.peers.get(to)
  if (member) return member.link
  const link = new Peer(room.servers, room.local!, {
    describe: (sdp) => send({ t: 'room-sdp', to, sdp }),
    propose: (cand) => send({ t: 'room-ice', to, cand }),
    changed: drawAgain,
  })
  room.peers.set(to, { link, name })
  return link
}

const STATUS: Partial<Record<RTCPeerConnectionState, string>> = { connected: '已连接', connecting: '连接中' }

function draw(room: VoiceRoom) {
  const members = () => [...room.peers].sort(([a], [b]) => a - b)
  drawPage(() => [
    { back: ['退出', () => (leaveRoom(), show('vChatList'))], title: `会议 ${room.roomId}` },
    kpis(kpi('房间号', room.roomId, '', room.line)),
    rows([
      memberRow(`我（${state.user}）`, '自己', 'blue'),
      ...members().map(([, { link, name }]) => memberRow(name, STATUS[link.state] ?? '等待', 'green')),
    ]),
    html`<footer class="rounds">
      ${trackSwitch('audio', room.local)} ${namedRound('📵', '退出', goHome, { look: 'end' })}
    </footer>`,
  ])
}

const memberRow = (name: string, status: string, colour: Colour) =>
  row({ icon: tintedIcon([...name][0] ?? '?', colour), title: name, text: status })
