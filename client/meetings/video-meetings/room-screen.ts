/** The meeting room, with the host's menu and the meeting's chat. */
import { html, nothing } from 'lit-html'
import { button, empty, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { part } from '../../kit/drawing'
import { face } from '../../kit/face'
import { tag, row, rows } from '../../kit/records'
import { workingEmployees } from '../../org/people/employees'
import { myName } from '../../shell/session/user'
import { leaving, show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { addMember, showCall } from '../chat-calls/call-screen'
import { roundButton, sayField } from '../on-device/call-controls'
import { store } from '../on-device/records'
import { anyOf } from '../on-device/simulation'
import { copyMeetingCode, MEETINGS } from './meetings'
import { RunningMeeting } from './room'
import { chooseShared, shareStage } from './sharing'
import './meetings.css'

export function vMeetRoom(code: string) {
  const meeting = MEETINGS.find((each) => each.code === code)
  if (!meeting) return show('vMeeting')
  const room = new RunningMeeting(meeting)
  room.enter()
  leaving(() => room.leave())
  return showCall(room, () => ({
    title: meeting.title,
    tools: roundButton('⋯', '会议管理', () => hostMenu(room), { look: 'small' }),
    stage: room.share && shareStage(room, room.share),
    below: [
      room.captions.bar(),
      showsDemo() ? nothing : html`<p class="alone">会议仅在本机运行，${whoHears(room)}</p>`,
    ],
    more: roundButton('🖥', '共享屏幕', () => chooseShared(room), { id: 'share' }),
    invite: () => (showsDemo() ? addMember(room) : invite(room)),
  }))
}

/** Most browsers recognise speech on their maker's servers. */
const whoHears = ({ captions }: RunningMeeting) =>
  captions.on ? '声音会交给浏览器的语音识别服务' : '画面和声音不会发送给任何人'

function hostMenu(room: RunningMeeting) {
  const { title, members, code } = room.meeting
  const entry = (icon: string, title: string, act: () => unknown) =>
    row({ icon, title, open: () => (room.sheet?.close(), act()) })
  room.over(() =>
    sheet(`会议管理 · ${title}`, (self) => [
      html`<div class="host-menu">
        <p class="note">参会人 ${members.length} 人${showsDemo() ? '' : '（仅为纪要名单，未连线）'}</p>
        ${members.length ? rows(members.map((name) => memberRow(room, name))) : nothing}
        ${rows([
          entry('➕', showsDemo() ? '邀请成员入会' : '添加到参会名单', () => invite(room)),
          entry('💬', '会议内聊天', () => openChat(room)),
          entry('🎤', room.captions.on ? '关闭语音识别（实时字幕）' : '语音识别 · 实时转文字', () =>
            room.captions.toggle(),
          ),
          entry('🖥', '共享屏幕', () => chooseShared(room)),
          entry('🔗', `复制会议号 ${code}`, () => copyMeetingCode(code)),
        ])}
      </div>`,
      button('关闭', self.close),
    ]),
  )
}

function memberRow(room: RunningMeeting, name: string) {
  const muted = room.mutedMembers.has(name)
  const mute = () => {
    room.mutedMembers[muted ? 'delete' : 'add'](name)
    room.sheet?.redraw()
    toast(`${name} ${muted ? '已取消静音' : '已静音'}`)
  }
  const remove = () =>
    changeMembers(room, (members) => members.filter((each) => each !== name), `${name} 已移出会议`)
  return row({
    icon: face('', name),
    title: name,
    mark: muted ? tag('已静音', 'red') : nothing,
    end: html`<span class="buttons">
      ${showsDemo() ? button(muted ? '取消静音' : '静音', mute, muted ? 'small' : 'small danger') : nothing}
      ${button('移出', remove, 'small')}
    </span>`,
  })
}

function invite(room: RunningMeeting) {
  const { members } = room.meeting
  const candidates = new Set(
    workingEmployees()
      .map(({ name }) => name)
      .filter((name) => name && !members.includes(name)),
  )
  const candidateRow = (name: string) => {
    const [act, done] = showsDemo()
      ? ['邀请', `已邀请 ${name} 入会`]
      : ['添加', `${name} 已记入名单，对方不会收到通知`]
    const add = () => changeMembers(room, (members) => [...members, name], done)
    return row({ icon: face('', name), title: name, end: button(act, add, 'small') })
  }
  room.over(() =>
    sheet('邀请成员', (self) => [
      html`<div>${rows([...candidates], candidateRow, '全部成员已在会中')}</div>`,
      button('取消', self.close),
    ]),
  )
}

/** The change lasts beyond the meeting. */
function changeMembers(room: RunningMeeting, change: (members: string[]) => string[], done: string) {
  const meeting = MEETINGS.now(room.meeting) ?? room.meeting
  meeting.members = change(meeting.members)
  room.sheet?.close()
  store(MEETINGS, done)
  room.tell()
}

const REPLIES = [
  '收到',
  '夜班的人手我来安排',
  '数据我今天发群里',
  '同意，就这么办',
  '设备点检我来跟进',
  '这批订单 28 号前完成',
  '明天再加开一台机',
  '库存我明天上午盘点',
]

function openChat(room: RunningMeeting) {
  const send = (text: string) => {
    room.say({ n: myName(), m: text })
    if (showsDemo()) room.timers.after(900, () => room.say({ n: room.speaker(0), m: anyOf(REPLIES) }))
  }
  const said = () =>
    room.chat.length
      ? room.chat.map(
          ({ n, m }) =>
            html`<p class=${n === myName() ? 'own' : ''}><small>${n}</small><span>${m}</span></p>`,
        )
      : empty('还没有消息', undefined, '💬')
  room.over(() =>
    sheet('会议聊天', () => [
      html`<div class="meeting-chat" role="log" tabindex="0"><div>${part(said, room.parts)}</div></div>`,
      sayField(send),
    ]),
  )
}
