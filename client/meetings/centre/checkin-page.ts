/** The page behind a meeting's QR code. Nobody signs in: an attendee taps their name, and is told their seat. */
import '../../kit/look.css'
import '../../kit/kit.css'
import { render } from 'lit-html'
import type { CheckinSheet } from '../../../api/meetings/attendance'
import { ask, say } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { html, card, panel, failed, loading, page, type View } from '../../kit/page'
import { initTheme } from '../../shell/frame/theme'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'

type Attendee = CheckinSheet['list'][number]

/**
 * Worked out at each call, because the hash can change while the page stays open. Encoding keeps a
 * slash in the hash from adding a part to the path, and without a hash a dash holds the place.
 */
const path = () => `/meet/checkin/${encodeURIComponent(location.hash.slice(1)) || '-'}` as const

function draw(content: View, sub?: View) {
  render(page({ title: '会议签到', sub }, content), document.body)
}

/**
 * Also the retry of the failure panel and the answer to a changed hash, so it starts by drawing
 * the loading state over whatever was there.
 */
async function load() {
  draw(loading())
  const reply = await settled(apiGet(path()))
  if (reply.ok) drawSheet(reply.data)
  else draw(panel(failed(reply.msg || '加载失败', load)))
}

/**
 * Takes the sheet from the first load and from the reply to a check-in alike, so a check-in needs
 * no second request.
 */
function drawSheet({ title, start_at, location, list }: CheckinSheet) {
  // Spreading the name splits it by code points, so a rare character isn't cut in half for the
  // icon. Someone already checked in gets no `open`, and a tap does nothing.
  const attendeeRow = (person: Attendee) =>
    row({
      icon: [...person.name][0],
      title: person.name,
      mark: person.at && tag(`✓ ${person.at} 已签到`, 'green'),
      text: person.at ? seatLines(person) : '',
      open: person.at ? undefined : () => checkIn(person),
    })
  draw(
    card('点自己的名字签到', rows(list, attendeeRow, '这个会议还没有参会人')),
    html`<b>${title}</b> · ${start_at}${location && ` · ${location}`}`,
  )
}

async function checkIn(person: Attendee) {
  // A check-in can't be taken back, and the names stand close together.
  if (!(await ask(`你是${person.name}吗？`, '签到'))) return
  const reply = await settled(apiPost(path(), { id: person.id }, false))
  if (!reply.ok) return say(reply.msg || '签到失败')
  drawSheet(reply.data)
  await say([`✅ ${person.name}，签到成功`, ...seatLines(person)].join('\n'))
}

const seatLines = ({ seats }: Attendee) => seats.map(({ item, label }) => `📍 ${item}：${label}`)

initTheme()
// Another meeting's code opened in the same tab may change only the hash, which doesn't reload a
// page by itself.
addEventListener('hashchange', load)
void load()
