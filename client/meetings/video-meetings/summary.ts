/** The summary of a meeting: its minutes to read, correct, copy, make a picture of, and take to-dos from. */
import { html, actions, button, link, spread, type View, toast } from '../../kit/page'
import { ymdHM } from '../../kit/dates'
import { type Layer, layer } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { typed } from '../../kit/drawing'
import { endCopy, typing } from '../../kit/half-written'
import { copyText } from '../../kit/links'
import { kpi, kpisInLine } from '../../kit/records'
import { randomId } from '../../kit/random'
import { myName, companyName, BRAND } from '../../shell/session/user'
import { clockText } from '../../../api/times'
import { reportHead } from '../on-device/call-controls'
import { store } from '../../shell/storage/only-here'
import { SUMMARIES, type Meeting, MEETINGS, type Summary } from './meetings'
import { type Said, smartMinutes } from './minutes'
import { addTodos } from './to-dos'
import { firstLetters } from '../../../api/texts'
import { showsDemo } from '../../shell/storage/lists'
import { Poster, POSTER_WIDTH } from '../on-device/poster'

/** Makes, stores and shows the summary of a meeting that has just ended. */
export function summarise(meeting: Meeting, dur: number, files: string[], chat: Said[]) {
  const { title, date, time, members, code } = meeting
  // The members are copied, so a later change to the booking's list doesn't alter who attended
  // this time.
  const ended = { title, date, time, code, dur, members: [...members], files, chat }
  const { text, todos } = smartMinutes(ended, myName())
  const at = ymdHM()
  const summary: Summary = { id: randomId(), ...ended, txt: `${text}\n生成时间：${at}`, at }
  // Newest first: showSummary takes the first entry with the meeting's code, so a meeting held
  // twice shows its latest minutes.
  SUMMARIES.unshift(summary)
  SUMMARIES.save()
  // Its booking may have been deleted while it went on.
  const booked = MEETINGS.now(meeting)
  // Ties the booking to its summary by the same moment that stands in the text.
  if (booked) booked.sumAt = at
  MEETINGS.save()
  showMinutes(meeting, summary, {
    heading: '会议已结束',
    figures: kpisInLine(kpi('时长', clockText(dur)), kpi('参会人', members.length), kpi('聊天', chat.length)),
    copy: '复制',
    // These to-dos come from the chat, not from the text box, so correcting the minutes doesn't
    // change what is added. The box closes first because addTodos may move on to another tab.
    more: (box) => button('加入待办', () => (box.close(), addTodos(title, todos)), 'main'),
  })
}

/** Shows the newest summary of a meeting again. */
export function showSummary(meeting: Meeting) {
  // Only the newest summaries are kept. What stands in for an older one is in no list, so a correction stores nothing.
  const summary = SUMMARIES.find(({ code }) => code === meeting.code) ?? { txt: '（无纪要记录）' }
  showMinutes(meeting, summary, { heading: '会议纪要', copy: '复制纪要' })
}

/**
 * What differs between a meeting that has just ended and one looked up later. The latter has no
 * figures and no further button.
 */
interface Around {
  heading: string
  /**
   * Also decides the height of the text field: 9 rows beneath figures, 15 without them.
   */
  figures?: View
  /** The text of the button that copies. */
  copy: string
  /**
   * Receives the box so that its button can close it.
   */
  more?: (box: Layer) => View
}

/**
 * Keeps two versions of the minutes: text is what the field shows, summary.txt what was last
 * saved. Copying and the picture use the saved one, so an unsaved correction appears in neither.
 */
function showMinutes(
  meeting: Meeting,
  summary: Partial<Summary> & { txt: string },
  { heading, figures, copy, more }: Around,
) {
  let editing = false
  let unsaved = false
  let text = summary.txt
  const textBox = () => $<HTMLTextAreaElement>('#meetSum textarea')!
  // The first function hands over the text as it stands; the second takes an earlier one back and
  // opens the field for editing with the save button showing, since that text hasn't been saved.
  const entry = typing(
    () => ({ text }),
    (before) => {
      text = before.text!
      editing = unsaved = true
    },
  )

  function type({ target }: Event) {
    // The field is drawn from this variable, so without the assignment the next redraw would put
    // the old text back.
    text = (target as HTMLTextAreaElement).value
    entry.touch()
  }

  // Leaving the editing state doesn't save. unsaved is set in both directions, so the save button
  // remains for what was typed.
  function toggleEditing() {
    editing = !editing
    unsaved = true
    if (!editing) return
    // A phone's keyboard only comes for a field that takes text already.
    box.redraw()
    // The field is looked up only after the redraw, when it is no longer read-only.
    textBox().focus()
    toast('可直接修改，改完点保存')
  }

  // The open box takes the correction in any case, so copying and the picture use it even if the
  // list no longer holds this summary. Only the stored entry, looked up afresh, makes it last.
  function save() {
    summary.txt = text
    endCopy(entry)
    editing = unsaved = false
    const latest = SUMMARIES.now(summary)
    if (latest) {
      latest.txt = summary.txt
      store(SUMMARIES, '纪要已保存')
    } else toast('没有纪要记录，修改未保存', false)
  }

  // The handlers above use box before this line, which works because they run only once the layer
  // is there.
  const box = layer(
    (self) => [
      reportHead('📝', heading, meeting.title),
      figures,
      html`<div class="field">
        <textarea
          id="${entry.id}-text"
          rows=${figures ? 9 : 15}
          aria-label="会议纪要"
          ?readonly=${!editing}
          .value=${typed(text)}
          @input=${type}
        ></textarea>
      </div>`,
      spread(
        link('✎ 编辑修正', toggleEditing),
        unsaved && button('保存修改', save, 'small main'),
        link('🖼 生成图片', () => summaryPoster(meeting, summary.txt)),
      ),
      actions(
        html`<button class="btn" autofocus @click=${self.leave}>关闭</button>`,
        button(copy, () => copyText(summary.txt, '会议纪要已复制', '请长按文本手动复制')),
        more?.(self),
      ),
    ],
    { id: 'meetSum', as: 'box' },
  )
}

/** The minutes as one long picture. */
const MARGIN = 46
const PITCH = 33
const HEAD = 186
const FOOT = 104
/**
 * Tested on the trimmed line, while the drawing keeps the indent of the original.
 */
const HEADING = /^([一二三四五六七八九十]、|【|——)/

/**
 * Works in two passes: the first wraps the text to learn how many lines there are, the second
 * draws them on a canvas of the resulting height.
 */
function summaryPoster({ title, date, time, code }: Meeting, minutes: string) {
  if (!minutes) return toast('暂无纪要内容')
  const poster = new Poster()
  const lines = minutes.split('\n').flatMap((line) => {
    const isHeading = HEADING.test(line.trim())
    const font = isHeading ? 'bold 21px' : '500 21px'
    const pieces = line.trim() ? poster.wrap(line, font, POSTER_WIDTH - 2 * MARGIN) : ['']
    return pieces.map((text) => ({ text, font, isHeading }))
  })
  // A blank line is counted here at 33 but moves the drawing on by only 14. The spare 19 gives the
  // last line its room above the footer. The cap leaves 12,000 − 290 = 11,710 for the text.
  const height = (poster.canvas.height = Math.min(12_000, HEAD + PITCH * lines.length + FOOT))
  const foot = height - FOOT

  // Painted from back to front: the white ground, the dark head, its glow, then the words. Another
  // order would cover what is already there.
  poster.band(0, height, '#fff')
  poster.band(0, HEAD, poster.diagonal(HEAD, [0, '#1e293b'], [1, '#0f172a']))
  poster.band(0, HEAD, poster.glow(600, 40, 320, '37,99,235', 0.45))
  poster.text('会议纪要', MARGIN, 66, 'bold 20px', '#93c5fd')
  poster.text(firstLetters(title, 20), MARGIN, 120, 'bold 32px', '#f8fafc')
  poster.text(`${date} ${time}　·　会议号 ${code}`, MARGIN, 158, '18px', '#94a3b8')

  let y = HEAD + 40
  for (const { text, font, isHeading } of lines) {
    // foot − 10 keeps the last line clear of the footer band.
    if (y > foot - 10) break
    // The blue bar stands in the margin, at 46 − 14 = 32, so headings and plain text begin at the
    // same edge.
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
