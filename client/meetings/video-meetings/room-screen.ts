/** The meeting room, with the host's menu and the meeting's chat. */
import { html, button, empty, links, note, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { tag, row, rows } from '../../kit/records'
import { workingEmployees } from '../../org/people/employees'
import { myName, BRAND } from '../../shell/session/user'
import { leaving, show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { addMember, showCall } from '../chat-calls/call-screen'
import { roundButton, sayField, pillButton } from '../on-device/call-controls'
import { store } from '../../shell/storage/only-here'
import { anyOf, spokenDay } from '../on-device/simulation'
import { copyMeetingCode, MEETINGS } from './meetings'
import { RunningMeeting } from './room'
import { dayText } from '../../../api/times'
import { chooseFiles } from '../../kit/files'
import {
  readShared,
  release,
  type Share,
  shareBody,
  type SharedFile,
  shareTitle,
  turn,
} from '../on-device/shared-files'
import './meetings.css'

/**
 * An unknown code, such as that of a deleted meeting, leads back to the list before any room is
 * made. Otherwise the room is entered, its leaving is tied to the page, and the call screen is
 * drawn from it.
 */
export function vMeetRoom(code: string) {
  const meeting = MEETINGS.find((each) => each.code === code)
  if (!meeting) return show('vMeeting')
  const room = new RunningMeeting(meeting)
  room.enter()
  // Pairs with enter(): however the user navigates away, the room is told to leave.
  leaving(() => room.leave())
  // The contents are passed as a function, so that title, shared files and caption bar are read
  // from the room when it is called. Fixed values would still show the state at entry.
  return showCall(room, () => ({
    title: meeting.title,
    tools: roundButton('⋯', '会议管理', () => hostMenu(room), { look: 'small' }),
    stage: room.share && shareStage(room, room.share),
    below: [
      room.captions.bar(),
      !showsDemo() && html`<p class="alone">会议仅在本机运行，${whoHears(room)}</p>`,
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
  // Closes the menu before acting, because several entries open a sheet of their own, which should
  // not stand on top of this one.
  const entry = (icon: string, title: string, act: () => unknown) =>
    row({ icon, title, open: () => (room.sheet?.close(), act()) })
  room.over(() =>
    sheet(`会议管理 · ${title}`, (self) => [
      note(`参会人 ${members.length} 人${showsDemo() ? '' : '（仅为纪要名单，未连线）'}`),
      members.length > 0 && rows(members.map((name) => memberRow(room, name))),
      rows([
        entry('➕', showsDemo() ? '邀请成员入会' : '添加到参会名单', () => invite(room)),
        entry('💬', '会议内聊天', () => openChat(room)),
        entry('🎤', room.captions.on ? '关闭语音识别（实时字幕）' : '语音识别 · 实时转文字', () =>
          room.captions.toggle(),
        ),
        entry('🖥', '共享屏幕', () => chooseShared(room)),
        entry('🔗', `复制会议号 ${code}`, () => copyMeetingCode(code)),
      ]),
      button('关闭', self.close),
    ]),
  )
}

function memberRow(room: RunningMeeting, name: string) {
  const muted = room.mutedMembers.has(name)
  // `muted` is the state at the time the row was drawn. The change and the message both use it, so
  // they agree with the label on the button that was pressed.
  const mute = () => {
    room.mutedMembers[muted ? 'delete' : 'add'](name)
    toast(`${name} ${muted ? '已取消静音' : '已静音'}`)
  }
  // Members are plain names without ids, so this takes out every entry with the same name.
  const remove = () =>
    changeMembers(room, (members) => members.filter((each) => each !== name), `${name} 已移出会议`)
  return row({
    icon: face('', name),
    title: name,
    mark: muted && tag('已静音', 'red'),
    end: links(
      showsDemo() && button(muted ? '取消静音' : '静音', mute, muted ? 'small' : 'small danger'),
      button('移出', remove, 'small'),
    ),
  })
}

function invite(room: RunningMeeting) {
  const { members } = room.meeting
  // The set merges employees who share a name, since the meeting could not tell them apart. People
  // without a name and those already in the meeting are left out.
  const candidates = new Set(
    workingEmployees()
      .map(({ name }) => name)
      .filter((name) => name && !members.includes(name)),
  )
  const candidateRow = (name: string) => {
    const [act, done] = showsDemo()
      ? ['邀请', `已邀请 ${name} 入会`]
      : ['添加', `${name} 已记入名单，对方不会收到通知`]
    // changeMembers closes the sheet, so each opening adds one person.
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
  // `change` is a function and not a finished list, so that it works on the entry as it is now. If
  // another window has added C to [A, B], removing A leaves [B, C]. When the meeting has been
  // deleted meanwhile, the room's own copy is changed instead.
  const meeting = MEETINGS.now(room.meeting) ?? room.meeting
  meeting.members = change(meeting.members)
  room.sheet?.close()
  store(MEETINGS, done)
  // Comes last, so that those who follow the room see the members already changed.
  room.tell()
}

/**
 * Sample answers for the demonstration. Their wording also feeds the minutes: "这批订单 28 号前完成" is
 * sorted as a to-do by "完成", with "28 号" as its deadline, and "同意，就这么办" as a decision by "同意".
 */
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
    // The speaker is chosen when the reply falls due, 900 ms later, and not when the user sends.
    if (showsDemo()) room.timers.after(900, () => room.say({ n: room.speaker(0), m: anyOf(REPLIES) }))
  }
  // A function, so that each drawing of the sheet reads room.chat again and shows lines that
  // arrived since it was opened.
  const said = () =>
    room.chat.length
      ? room.chat.map(
          ({ n, m }) =>
            html`<p class=${n === myName() ? 'own' : ''}>
              <small>${n}</small><span class="bubble">${m}</span>
            </p>`,
        )
      : empty('还没有消息', undefined, '💬')
  room.over(() =>
    sheet('会议聊天', () => [
      html`<div class="meeting-chat" role="log" tabindex="0"><div>${said()}</div></div>`,
      sayField(send),
    ]),
  )
}

/** "共享屏幕 / 投屏" in a meeting: files take the place of the tiles, on this device only. */
const OFFERED = 'image/*,.pdf,.csv,.md,.txt,.json,.log,.html,.doc,.docx,.xls,.xlsx,.ppt,.pptx'

function chooseShared(room: RunningMeeting) {
  room.over(() =>
    sheet('共享屏幕 / 投屏', (self) => {
      const way = (icon: string, title: string, text: string, act: () => unknown) =>
        row({ icon, title, text, open: () => (self.close(), act()) })
      return [
        note(showsDemo() ? '选择要展示给所有参会人的文件' : '选择要在本机屏幕上展示的文件'),
        rows([
          way('📁', '从手机选择文件', '图片 / PDF / CSV / MD / 文本', () => pickFiles(room)),
          showsDemo() && way('🖼', '用示例内容演示', '无需文件', () => startSharing(room, demoFiles())),
        ]),
        button('取消', self.close),
      ]
    }),
  )
}

/**
 * Choosing and reading both take time, during which the meeting goes on and may end. What becomes
 * of the files is therefore decided only after both waits.
 */
async function pickFiles(room: RunningMeeting) {
  const picked = await chooseFiles({ accept: OFFERED, many: true })
  const files = await readShared(picked, {
    characters: 60_000,
    otherNote: '该格式暂不支持原生预览',
    unreadable: 'card',
  })
  // Files read for a room that has ended are given back at once, as no share will hold them. An
  // empty choice leaves a running share untouched.
  if (room.ended) release(files)
  else if (files.length) startSharing(room, files)
}

function startSharing(room: RunningMeeting, files: SharedFile[]) {
  // Must come before the next line, which drops the last reference to the old files. With no share
  // yet, release receives undefined.
  release(room.share?.files)
  room.share = { files, idx: 0 }
  room.tell('正在投屏')
  toast(`已开始投屏 · ${files.length} 个文件`)
}

function stopSharing(room: RunningMeeting) {
  release(room.share?.files)
  // An empty `share` makes the stage in vMeetRoom undefined at the next drawing.
  room.share = undefined
  room.tell()
  toast('已结束投屏')
}

/**
 * The caller has checked that something is shared, and passes the same object that the room holds.
 * The arrows therefore turn the room's own share and not a copy.
 */
function shareStage(room: RunningMeeting, share: Share) {
  return html`<section class="share">
    <header>
      ${shareTitle(share)} ${roundButton('‹', '上一个', () => turn(share, -1), { look: 'small' })}
      ${roundButton('›', '下一个', () => turn(share, 1), { look: 'small' })}
      ${pillButton('结束', () => stopSharing(room))}
    </header>
    ${shareBody(share)}
  </section>`
}

/**
 * Builds a slide and an order list in memory, so the demonstration needs no file from the device.
 * The dates count from today, so the deliveries are always still ahead.
 */
function demoFiles(): SharedFile[] {
  // `words` go into the markup as they stand and must hold no "<" or "&". The default x of 48 is
  // the slide's left margin; the text inside the blue box uses 78.
  const text = (y: number, size: number, colour: string, words: string, x = 48) =>
    `<text x="${x}" y="${y}" font-size="${size}" fill="${colour}">${words}</text>`
  // Takes the month from a day such as "2026-03-09": "03" becomes 3, without the leading zero.
  const title = `${Number(dayText().slice(5, 7))}月生产计划`
  // The lines stand 72 apart from y 264, so these four end at 480. A sixth would land at 624,
  // inside the box that begins at 560.
  const plan = [
    `春联礼盒 50 万套，${spokenDay(2)}日 交货`,
    `年度画册 5 万册，${spokenDay(9)}日 交货`,
    '设备点检完成 96%，2 项待闭环',
    '夜班加开 2 台机，还缺 3 人',
  ]
  const slide = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="800" viewBox="0 0 600 800" font-family="sans-serif">
    <rect width="600" height="800" fill="#fff"/>
    ${text(110, 46, '#0f172a', title)}${text(156, 22, '#64748b', `印刷车间 · ${BRAND}`)}
    <rect x="48" y="186" width="504" height="4" fill="#2563eb"/>
    ${plan.map((item, at) => text(264 + at * 72, 26, '#1e293b', `${at + 1}. ${item}`)).join('')}
    <rect x="48" y="560" width="504" height="170" rx="18" fill="#eff6ff"/>
    ${text(614, 24, '#1d4ed8', '本周产量', 78)}${text(686, 40, '#0f172a', '86 万印　较上周 +8%', 78)}
  </svg>`
  // The first two orders repeat the slide's first two lines, 50 万套 as 500000 and 5 万册 as 50000,
  // with the same days ahead. Change them together.
  const orders = `订单号,客户,产品,数量,交期
LY-1101,福临礼品,春联礼盒,500000,${dayText(2)}
LY-1102,海风传媒,年度画册,50000,${dayText(9)}
LY-1103,青禾食品,包装彩盒,120000,${dayText(16)}
LY-1104,远山茶业,手提袋,30000,${dayText(22)}
LY-1105,启明书局,台历,20000,${dayText(29)}`
  // The encoding is needed because of the colours: a bare "#" in a data URL starts the fragment
  // and would cut the picture off at "#fff".
  const url = `data:image/svg+xml,${encodeURIComponent(slide)}`
  return [
    { name: `${title}.png`, type: 'image', url, size: 18_400, ext: 'PNG' },
    { name: '订单清单.csv', type: 'text', text: orders, size: 1024, ext: 'CSV' },
  ]
}
