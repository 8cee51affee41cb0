/** The minutes as one long picture. */
import { firstLetters } from '../../../api/texts'
import { ymdHM } from '../../kit/dates'
import { toast } from '../../kit/page'
import { companyName, BRAND } from '../../shell/session/user'
import { showsDemo } from '../../shell/storage/lists'
import { Poster, POSTER_WIDTH } from '../on-device/poster'
import type { Meeting } from './meetings'

const MARGIN = 46
const PITCH = 33
const HEAD = 186
const FOOT = 104
/**
 * Recognises headings by how a line begins: a Chinese numeral with 、, the title in 【, or the
 * closing ——. It depends on the shape smartMinutes gives the text.
 */
const HEADING = /^([一二三四五六七八九十]、|【|——)/

export function summaryPoster({ title, date, time, code }: Meeting, minutes: string) {
  if (!minutes) return toast('暂无纪要内容')
  const poster = new Poster()
  // Long lines are wrapped to the width between the margins, and each piece keeps its line's font
  // and heading mark. A blank line stays as one empty piece, so the gap between sections survives.
  const lines = minutes.split('\n').flatMap((line) => {
    const isHeading = HEADING.test(line.trim())
    const font = isHeading ? 'bold 21px' : '500 21px'
    const pieces = line.trim() ? poster.wrap(line, font, POSTER_WIDTH - 2 * MARGIN) : ['']
    return pieces.map((text) => ({ text, font, isHeading }))
  })
  // Set before any drawing, since a canvas is wiped when its height changes. Ten pieces give 186 +
  // 330 + 104 = 620.
  const height = (poster.canvas.height = Math.min(12_000, HEAD + PITCH * lines.length + FOOT))
  const foot = height - FOOT

  poster.band(0, height, '#fff')
  poster.band(0, HEAD, poster.diagonal(HEAD, [0, '#1e293b'], [1, '#0f172a']))
  poster.band(0, HEAD, poster.glow(600, 40, 320, '37,99,235', 0.45))
  poster.text('会议纪要', MARGIN, 66, 'bold 20px', '#93c5fd')
  poster.text(firstLetters(title, 20), MARGIN, 120, 'bold 32px', '#f8fafc')
  poster.text(`${date} ${time}　·　会议号 ${code}`, MARGIN, 158, '18px', '#94a3b8')

  let y = HEAD + 40
  for (const { text, font, isHeading } of lines) {
    // Needed when the height was cut to 12,000: the remaining lines are dropped instead of running
    // into the footer.
    if (y > foot - 10) break
    if (isHeading) poster.roundRect(MARGIN - 14, y - 15, 4, 22, 0, '#2563eb')
    poster.text(text, MARGIN, y, font, isHeading ? '#0f172a' : '#334155')
    y += text ? PITCH : 14
  }

  poster.band(foot, FOOT, '#f1f5f9')
  poster.text(
    `${showsDemo() ? BRAND : companyName()}　会议纪要自动整理`,
    MARGIN,
    foot + 40,
    '17px',
    '#475569',
  )
  poster.text(`生成时间 ${ymdHM()}`, MARGIN, foot + 68, '15px', '#64748b')
  poster.show('会议纪要')
}
