/** "共享屏幕 / 投屏" in a meeting: files take the place of the tiles, on this device only. */
import { html, nothing } from 'lit-html'
import { dayText } from '../../../api/times'
import { button, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { chooseFiles } from '../../kit/files'
import { row, rows } from '../../kit/records'
import { BRAND } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { roundButton, pillButton } from '../on-device/call-controls'
import {
  readShared,
  release,
  type Share,
  shareBody,
  type SharedFile,
  shareTitle,
  turn,
} from '../on-device/shared-files'
import { spokenDay } from '../on-device/simulation'
import type { RunningMeeting } from './room'

/**
 * Wider than what can be previewed; pickFiles supplies a note for the other formats.
 */
const OFFERED = 'image/*,.pdf,.csv,.md,.txt,.json,.log,.html,.doc,.docx,.xls,.xlsx,.ppt,.pptx'

/**
 * Opens the choice on top of the running room. Both ways end in startSharing, the picked files
 * after a detour through reading them.
 */
export function chooseShared(room: RunningMeeting) {
  room.over(() =>
    sheet('共享屏幕 / 投屏', (self) => {
      // Closes the sheet before acting, so that the file chooser or the stage doesn't come up
      // beneath it.
      const way = (icon: string, title: string, text: string, act: () => unknown) =>
        row({ icon, title, text, open: () => (self.close(), act()) })
      return [
        html`<p class="note">
          ${showsDemo() ? '选择要展示给所有参会人的文件' : '选择要在本机屏幕上展示的文件'}
        </p>`,
        rows([
          way('📁', '从手机选择文件', '图片 / PDF / CSV / MD / 文本', () => pickFiles(room)),
          showsDemo()
            ? way('🖼', '用示例内容演示', '无需文件', () => startSharing(room, demoFiles()))
            : nothing,
        ]),
        button('取消', self.close),
      ]
    }),
  )
}

/**
 * Choosing and reading both take time, during which the meeting may end. Choosing nothing leaves a
 * share that is already running untouched.
 */
async function pickFiles(room: RunningMeeting) {
  const picked = await chooseFiles({ accept: OFFERED, many: true })
  const files = await readShared(picked, {
    characters: 60_000,
    otherNote: '该格式暂不支持原生预览',
    unreadable: 'card',
  })
  // Files read for a room that has ended would never reach room.share, where the other functions
  // find what to release, so they are released here.
  if (room.ended) release(files)
  else if (files.length) startSharing(room, files)
}

/**
 * Replaces whatever was shared before. The old files must be released first: once room.share is
 * overwritten, nothing here leads to them any more.
 */
function startSharing(room: RunningMeeting, files: SharedFile[]) {
  release(room.share?.files)
  room.share = { files, idx: 0 }
  room.tell('正在投屏')
  toast(`已开始投屏 · ${files.length} 个文件`)
}

/**
 * Releases before clearing, for the same reason as startSharing. Calling tell without words puts
 * the number of people back in the status line.
 */
function stopSharing(room: RunningMeeting) {
  release(room.share?.files)
  room.share = undefined
  room.tell()
  toast('已结束投屏')
}

export function shareStage(room: RunningMeeting, share: Share) {
  // Returns a handler, not a result: turn changes the share in place, and the room has to be drawn
  // again for that to show.
  const step = (by: 1 | -1) => () => (turn(share, by), room.draw())
  return html`<section class="share">
    <header>
      ${shareTitle(share)} ${roundButton('‹', '上一个', step(-1), { look: 'small' })}
      ${roundButton('›', '下一个', step(1), { look: 'small' })} ${pillButton('结束', () => stopSharing(room))}
    </header>
    ${shareBody(share)}
  </section>`
}

/**
 * Builds its two files in memory, so the demonstration needs neither a file nor the network. Their
 * sizes are set figures, not measured.
 */
function demoFiles(): SharedFile[] {
  // The words go into the SVG as they stand, so they must not contain < or &.
  const text = (y: number, size: number, colour: string, words: string, x = 48) =>
    `<text x="${x}" y="${y}" font-size="${size}" fill="${colour}">${words}</text>`
  // Number drops the leading zero: a month of 07 gives 7月.
  const title = `${Number(dayText().slice(5, 7))}月生产计划`
  // The first two items match the first two orders below, with the same amounts and the same 2 and
  // 9 days, so a change here belongs there too.
  const plan = [
    `春联礼盒 50 万套，${spokenDay(2)}日 交货`,
    `年度画册 5 万册，${spokenDay(9)}日 交货`,
    '设备点检完成 96%，2 项待闭环',
    '夜班加开 2 台机，还缺 3 人',
  ]
  // The four plan lines stand at 264, 336, 408 and 480, 72 apart. A fifth at 552 would touch the
  // box that begins at 560.
  const slide = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="800" viewBox="0 0 600 800" font-family="sans-serif">
    <rect width="600" height="800" fill="#fff"/>
    ${text(110, 46, '#0f172a', title)}${text(156, 22, '#64748b', `印刷车间 · ${BRAND}`)}
    <rect x="48" y="186" width="504" height="4" fill="#2563eb"/>
    ${plan.map((item, at) => text(264 + at * 72, 26, '#1e293b', `${at + 1}. ${item}`)).join('')}
    <rect x="48" y="560" width="504" height="170" rx="18" fill="#eff6ff"/>
    ${text(614, 24, '#1d4ed8', '本周产量', 78)}${text(686, 40, '#0f172a', '86 万印　较上周 +8%', 78)}
  </svg>`
  const orders = `订单号,客户,产品,数量,交期
LY-1101,福临礼品,春联礼盒,500000,${dayText(2)}
LY-1102,海风传媒,年度画册,50000,${dayText(9)}
LY-1103,青禾食品,包装彩盒,120000,${dayText(16)}
LY-1104,远山茶业,手提袋,30000,${dayText(22)}
LY-1105,启明书局,台历,20000,${dayText(29)}`
  // Encoding is needed because the colours contain #, which would otherwise end the data and begin
  // the fragment of the address.
  const url = `data:image/svg+xml,${encodeURIComponent(slide)}`
  return [
    { name: `${title}.png`, type: 'image', url, size: 18_400, ext: 'PNG' },
    { name: '订单清单.csv', type: 'text', text: orders, size: 1024, ext: 'CSV' },
  ]
}
