/** "投屏" in the studio: files cover the stage, and the host's picture moves into a small box. */
import { face } from '../../kit/face'
import { chooseFiles } from '../../kit/files'
import { drawAgain } from '../../kit/following'
import { video } from '../../kit/media'
import { html, toast } from '../../kit/page'
import { myName } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { roundButton } from '../on-device/call-controls'
import { readShared, release, type Share, shareBody, shareTitle, turn } from '../on-device/shared-files'
import type { Live } from './live'

const OFFERED = 'image/*,.pdf,.ppt,.pptx,.doc,.docx,.xls,.xlsx,.txt,.md,.csv,.json,.log,.html,.js,.css'

export async function pickFiles(live: Live) {
  const picked = await chooseFiles({ accept: OFFERED, many: true })
  // Backing out of the file dialog leaves a running share as it is.
  if (!picked.length) return
  const files = await readShared(picked, { characters: 200_000, megabytes: 2, unreadable: 'drop' })
  // The studio can close while the files are chosen and read. `Live.close` has then already
  // released its share and would not see these files, so they are released here.
  if (live.closed) return release(files)
  if (!files.length) return toast('未选择文件', false)
  // Must run before `live.share` is replaced: the hint that the small box can be dragged is shown
  // only when no share was open.
  toast(`已开始投屏 · ${files.length} 个文件${live.share ? '' : '，小窗可拖动'}`)
  // The old files go only once new ones are ready, so a choice that yields nothing keeps the
  // current share.
  release(live.share?.files)
  live.share = { files, idx: 0 }
  live.event('share')
  // Before the stream starts, the share is counted but no line about it runs over the picture.
  if (live.on) live.notice({ text: `主播开始投屏：${files[0]!.name}`, colour: 'blue' })
  drawAgain()
}

function stopSharing(live: Live) {
  // Released while `share` still points to the files. Once it is undefined, the studio draws the
  // camera picture and its header again.
  release(live.share?.files)
  live.share = undefined
  live.notice({ text: '主播已结束投屏', colour: 'gray' })
  toast('已结束投屏')
}

export function shareLayer(live: Live, share: Share) {
  const { stream } = live.capture
  // The small box is both a handle and a button. A click from the keyboard has a `detail` of 0 and
  // always flips the camera; one from a pointer does so only if the press did not turn into a
  // drag.
  return html`<section class="share">
    <header>
      ${shareTitle(share)} ${roundButton('✕', '结束投屏', () => stopSharing(live), { look: 'end' })}
    </header>
    ${shareBody(share)}
    <footer>
      ${roundButton('‹', '上一个', () => turn(share, -1), { look: 'small' })}
      ${showsDemo() ? '投屏给观众看' : '只在本机显示'}
      ${roundButton('›', '下一个', () => turn(share, 1), { look: 'small' })}
    </footer>
    <button
      class="pip"
      @pointerdown=${drag}
      @click=${({ detail }: MouseEvent) => (detail && wasDragged) || live.flipCamera()}
    >
      ${stream ? video(stream) : html`<i class="initial">${face('', myName())}</i>`}
      <small>主播 · 点击切镜头</small>
    </button>
  </section>`
}

/** The click that ends a drag is no tap. */
let wasDragged = false

/** The box follows the pointer and stays within the share. */
function drag(press: PointerEvent) {
  const box = press.currentTarget as HTMLElement
  const area = box.parentElement!
  const { offsetLeft, offsetTop } = box
  // Where the share is smaller than the box, `most` is negative and the result is 0, so the box
  // stays at the top left edge.
  const within = (value: number, most: number) => `${Math.max(0, Math.min(most, value))}px`
  const move = ({ clientX, clientY }: PointerEvent) => {
    // Measured from the press and added to the box's place at that moment, so rounding does not
    // build up from move to move.
    const [dx, dy] = [clientX - press.clientX, clientY - press.clientY]
    // From 8 pixels in both directions together, such as 5 across and 3 down, the press is a drag.
    // It stays one even if the pointer returns to where it began.
    wasDragged ||= Math.abs(dx) + Math.abs(dy) >= 8
    box.style.left = within(offsetLeft + dx, area.clientWidth - box.offsetWidth)
    box.style.top = within(offsetTop + dy, area.clientHeight - box.offsetHeight)
  }
  wasDragged = false
  // Capture keeps the moves coming when the pointer leaves the box. It is lost on release as well
  // as on cancel, so that one event is enough to end the drag.
  box.setPointerCapture(press.pointerId)
  box.addEventListener('pointermove', move)
  box.addEventListener('lostpointercapture', () => box.removeEventListener('pointermove', move), {
    once: true,
  })
}
