/** The sheet in which the user talks to the assistant. It loads at the first tap on the ball. */
import './panel.css'
import { html, busy } from '../../kit/page'
import { layer } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { endings } from '../../shell/routing/endings'
import { inTrade } from '../../shell/words/industry-words'
import { may, roleName, state } from '../../shell/session/user'
import { apiGet, settled } from '../../shell/requests/rest'
import { device } from '../../shell/storage/device'
import { showsDemo } from '../../shell/storage/lists'
import { ask, loadVocabulary, MOST_SAID } from './ask'
import { everydayName } from './understanding/commands'
import { enter, type Message, messages, panel, tell } from './conversation'
import { tellOffline } from './answers/devices'
import { Dictation, LANGUAGES, speechLanguage } from './dictation'

const SUGGESTIONS =
  '今天怎么样 关空调 关灯 空调关了没有 我要领料 我今天报工 查库存 我要请假 我要加班 今天干了什么'.split(' ')

/** The sentences that this user says most; asked for once. */
let frequent: string[] | undefined
/** What stood in the field when the panel was closed. */
let draft = ''

// `panel.close` is looked up when the callback runs, so this closes whichever panel is open by
// then and does nothing when there is none.
endings.add(() => panel.close?.())

export function openPanel() {
  if (panel.close) return
  if (!messages.length) void greet()
  // The layer draws `entry(dictation)` at once, so the dictation has to exist first. It gets
  // functions because `field` and `box` are declared further down: reading either before its
  // declaration has run would throw.
  const dictation = new Dictation(
    () => field,
    () => box.redraw(),
  )
  const box = layer(({ close }) => [head(close), conversation(), suggestions(), entry(dictation)], {
    id: 'aiPanel',
    // The field's text is kept in the module, since the next opening builds a new field. Clearing
    // `panel.close` is what allows that opening, and late replies find no `redraw` to call.
    closed() {
      draft = field.value
      dictation.close()
      panel.redraw = panel.close = undefined
    },
  })
  const field: HTMLInputElement = $('#aiText')!
  field.value = draft
  // On a phone the keyboard would hide the suggestions.
  if (matchMedia('(pointer: fine)').matches) field.focus()
  panel.close = box.close
  // The scrolling comes after the redraw, when `scrollHeight` includes the newest bubble.
  panel.redraw = () => {
    box.redraw()
    $('.ai-log')!.scrollTop = $('.ai-log')!.scrollHeight
  }
  panel.redraw()
  loadVocabulary()
  void tellOffline()
  if (!frequent) void loadFrequent()
}

/** A real company's example names something that it has in stock. */
async function greet() {
  const greeting = (example: string) =>
    `你好，${state.user || '同事'}（${roleName(state.role)}）。车间吵不用说话，直接打字就行。也可以直接说${example}「WO-2201做了8000」，我帮你填单。`
  if (showsDemo()) return tell(greeting(inTrade('「领5卷铜版纸」', '「领5个包装袋」')))
  // The greeting appears without an example and is rewritten in place when the goods arrive:
  // 157g铜版纸 counted in 卷 gives 「领5卷铜版纸」. Without the right, on a failed request or with an empty
  // stock, the plain text stays. The panel may have been closed in the meantime, hence
  // `redraw?.()`.
  const message = enter('ai', greeting(''))
  if (!may({ module: ['mes', 'wms'], edit: true })) return
  const [goods] = (await settled(apiGet('/ai/goods'))).data ?? []
  if (!goods) return
  message.text = greeting(`「领5${goods.unit}${everydayName(goods)}」`)
  panel.redraw?.()
}

/**
 * A failed request leaves `frequent` undefined, so the next opening asks again. A list that has
 * arrived, even an empty one, ends the asking.
 */
async function loadFrequent() {
  frequent = (await settled(apiGet('/ai/profile'))).data?.hot
  panel.redraw?.()
}

function head(close: () => void) {
  const choose = (event: Event) => device.set('ly_asr_lang', (event.target as HTMLSelectElement).value)
  return html`<div class="sheet-head">
    <h2>🤖 智能助手<small>打字就行 · 长按输入框可说话</small></h2>
    <select class="cell" aria-label="说话用的语言" @change=${choose}>
      ${Object.entries(LANGUAGES).map(
        ([code, name]) => html`<option value=${code} ?selected=${code === speechLanguage()}>${name}</option>`,
      )}
    </select>
    <button class="icon" aria-label="关闭" @click=${close}>×</button>
  </div>`
}

function conversation() {
  return html`<div class="ai-log" role="log" aria-label="对话" tabindex="0" autofocus>
    ${messages.map(bubble)}
  </div>`
}

/**
 * `spent` belongs to the message and not to a button, so it disables all its choices together.
 */
function bubble({ by, text, choices, spent }: Message) {
  const buttons = choices?.map(
    ({ label, act, main }) =>
      html`<button
        class="btn small ${main ? 'main' : ''}"
        ?disabled=${spent}
        @click=${(event: Event) => busy(event.currentTarget as HTMLElement, act)}
      >
        ${label}
      </button>`,
  )
  return html`<p class="bubble ${by === 'me' ? 'own' : ''}">${text}</p>
    ${buttons && html`<div class="ai-choices">${buttons}</div>`}`
}

/**
 * The user's own sentences push the standard ones out: with two of them, only the first 7 of the
 * 10 suggestions fit into the 9 chips. A frequent sentence that is also a suggestion keeps its
 * place there and is just highlighted.
 */
function suggestions() {
  const usersOwn = (frequent ?? []).filter((text) => !SUGGESTIONS.includes(text))
  const chip = (text: string) =>
    html`<button class="chip ${frequent?.includes(text) ? 'ai-hot' : ''}" @click=${() => ask(text)}>
      ${text}
    </button>`
  return html`<div class="chips">${[...usersOwn, ...SUGGESTIONS].slice(0, 9).map(chip)}</div>`
}

function entry(dictation: Dictation) {
  // Taken afresh at every draw, so `listening` and `tip` are current. The handlers are called
  // without their `Dictation`, so they must not depend on how they are called for `this`.
  const { press, dropPress, release, listening, tip } = dictation
  return html`<form class="ai-entry" @submit=${send}>
    <input
      id="aiText"
      class=${listening ? 'listening' : ''}
      aria-label="对助手说"
      placeholder="打字，或长按这里说话"
      maxlength=${MOST_SAID}
      autocomplete="off"
      enterkeyhint="send"
      @touchstart=${{ handleEvent: press, passive: true }}
      @touchmove=${{ handleEvent: dropPress, passive: true }}
      @touchend=${release}
      @touchcancel=${release}
      @mousedown=${({ button }: MouseEvent) => button === 0 && press()}
      @mouseup=${release}
      @mouseleave=${dropPress}
    />
    <button aria-label="发送">➤</button>
    <p role="status">${tip}</p>
  </form>`
}

/**
 * Without `preventDefault` the browser would submit the form and leave the page. `ask` receives
 * the text before the field is emptied.
 */
function send(event: SubmitEvent) {
  event.preventDefault()
  const field = $<HTMLInputElement>('#aiText')!
  void ask(field.value)
  field.value = ''
}
