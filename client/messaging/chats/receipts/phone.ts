/** Reminding by SMS or by a call, one person after the other. Both answer how many were reached. */
import type { DataOf, Reply } from '../../../../api/contract'
import type { Reader } from '../../../../api/messaging/chat-tools'
import { html, actions, button, callout } from '../../../kit/page'
import { layer } from '../../../kit/dialogs'
import { drawAgain } from '../../../kit/following'
import { pause } from '../../../kit/pause'

/**
 * Reaches people one after the other while a box shows the progress. The caller supplies the
 * request as a function; both loops await it for one person at a time, sort the reply into
 * reached, failed or without a number, and add a line to the box. Calling differs from texting in
 * two ways: closing the box ends the loop, and a reply that calls are not configured switches to
 * reading the text aloud on this device.
 */
export type Reaching = (person: Reader) => Promise<Reply<DataOf<'POST /corp/remind/phone'>>>

/**
 * Closing the box doesn't stop the sending; the loop goes on to the last person.
 */
export async function textEach(people: Reader[], text: string, reach: Reaching) {
  const box = progressBox('💬 正在发送短信', `准备发送给 ${people.length} 位成员…`, text, '关闭')
  const counts = { reached: 0, failed: 0, noPhone: 0 }
  for (const [at, person] of people.entries()) {
    box.tell(`正在发送 ${at + 1}/${people.length}：${person.name}…`)
    const reply = await reach(person)
    // Whatever is neither `reached` nor `noPhone` becomes `failed`, a missing answer included, so
    // the three counts add up to the number of people.
    const outcome = reply.data === 'reached' || reply.data === 'noPhone' ? reply.data : 'failed'
    counts[outcome]++
    box.lines.push(
      `${person.name}：${{ reached: '成功', noPhone: '无手机号', failed: reply.msg || '失败' }[outcome]}`,
    )
    // Spaces the messages out by 320 ms; a person without a number costs no wait.
    if (outcome !== 'noPhone') await pause(320)
  }
  const { reached, failed, noPhone } = counts
  box.tell(
    `成功 ${reached} 条${failed ? ` 失败 ${failed} 条` : ''}${noPhone ? ` 无手机号 ${noPhone} 人` : ''}`,
  )
  return reached
}

/** Closing the box hangs up: nobody else is rung. */
export async function callEach(people: Reader[], text: string, reach: Reaching) {
  // Needs at least one person, since the title names the first. With three people it ends in 等 3
  // 人, with one it has only the name.
  const title = `📞 正在拨打 ${people[0]!.name}${people.length > 1 ? ` 等 ${people.length} 人` : ''}`
  const box = progressBox(title, '准备拨打…', text, '挂断', () => window.speechSynthesis?.cancel())
  const counts = { reached: 0, failed: 0, noPhone: 0 }
  for (const [at, person] of people.entries()) {
    // Looked at before each call only: a call already requested when the box closes is still
    // awaited and counted.
    if (box.isClosed()) break
    box.tell(`正在拨打 ${at + 1}/${people.length}：${person.name}…`)
    const reply = await reach(person)
    // Without a gateway the remaining calls would fare no better, so the loop ends here and
    // answers with those reached so far.
    if (reply.data === 'notConfigured') {
      box.lines.push(`${person.name}：✗ 未配置语音电话网关，电话没有拨出`)
      box.tell('语音通知未开通')
      const reading = () => box.tell('语音通知未开通，已改为本机语音朗读')
      // The box may have been closed while the reply was on its way, and then nothing is read
      // aloud.
      if (!box.isClosed() && (await readAloud(text, reading))) {
        box.tell('播报完成')
        setTimeout(box.close, 1500)
      }
      return counts.reached
    }
    const outcome = reply.data ?? 'failed'
    counts[outcome]++
    box.lines.push(
      `${person.name}：${{ reached: '✓ 已呼叫', noPhone: '无手机号', failed: `✗ ${reply.msg || '失败'}` }[outcome]}`,
    )
    if (outcome !== 'noPhone') await pause(600)
  }
  const { reached, failed, noPhone } = counts
  box.tell(`已呼叫 ${reached} 人${failed ? ` 失败 ${failed}` : ''}${noPhone ? ` 无号码 ${noPhone}` : ''}`)
  return reached
}

/** Reads the text aloud on this device, and tells when it begins. False when the device couldn't. */
function readAloud(text: string, begun: () => void) {
  return new Promise<boolean>((done) => {
    if (!window.speechSynthesis) return done(false)
    speechSynthesis.cancel()
    const utterance = Object.assign(new SpeechSynthesisUtterance(text), { lang: 'zh-CN', rate: 0.95 })
    utterance.addEventListener('start', begun)
    utterance.addEventListener('end', () => done(true))
    utterance.addEventListener('error', () => done(false))
    // Some browsers drop what is spoken right after a cancel.
    setTimeout(() => speechSynthesis.speak(utterance), 60)
  })
}

function progressBox(title: string, status: string, preview: string, close: string, closed?: () => void) {
  const lines: string[] = []
  let isClosed = false
  const box = layer(
    (self) =>
      html`<div class="box-body">
        <h2>${title}</h2>
        <p role="status">${status}</p>
        ${callout(preview, 'gray')}
        <p class="note lines">${lines.join('\n')}</p>
        ${actions(button(close, self.close))}
      </div>`,
    { id: 'reminding', as: 'box', closed: () => ((isClosed = true), closed?.()) },
  )
  // Both `status` and `lines` are read afresh at each drawing. A pushed line draws nothing by
  // itself, so it needs a `tell` after it to appear.
  const tell = (now: string) => ((status = now), drawAgain())
  return { lines, tell, close: box.close, isClosed: () => isClosed }
}
