/** How each kind of message looks. */
import { drawAgain } from '../../../kit/following'
import { type TemplateResult } from 'lit-html'
import { html, link, type View, toast } from '../../../kit/page'
import { tag } from '../../../kit/records'
import { fileMeta, isPictureName } from '../../../kit/file-kinds'
import { mapLink, safeUrl } from '../../../kit/links'
import { previewImg } from '../../../kit/pictures'
import { unsaved } from '../../../shell/storage/unsaved'
import { avatar } from '../../avatar'
import { canPreview, downloadFile, previewFileOf } from './chat-files'
import type { Chat } from '../chats'
import { dayOf, dayText } from '../days'
import { beginChoosing, toggleChosen, selection } from './forwarding'
import { isOwn, type Attachment, type Message } from '../messages'
import { showRead } from '../receipts/dialogs'
import { copyCode, messageMenu, sendAgain } from './sending'
import { leaving } from '../../../shell/routing/routing'
import { transcribing, voiceToText } from '../voice/transcription'

/**
 * `before` is the message above it: the name is left out when the same person goes on writing. `isFound` marks what a
 * search has led to.
 */
export function bubble(chat: Chat, message: Message, before?: Message, isFound = false): TemplateResult {
  const { n, ts, time, recalled } = message
  // A message without a time never opens a new day, so `ts` is certain to be a number where the
  // day is written.
  const isNewDay = ts !== undefined && dayOf(ts) !== dayOf(before?.ts)
  const day = isNewDay && html`<p class="day">${dayText(ts)}</p>`
  // The approval engine gives no name.
  const name = typeof n === 'string' ? n : '审批通知'
  const own = isOwn(message)
  if (recalled) {
    return html`${day}
      <p class="day">${own ? '你' : `「${name}」`} 撤回了一条消息</p>`
  }
  const isSameWriter = before?.n === n && before?.uid === message.uid
  // A message joins the one above when less than five minutes lie between them: 10:00:00 and
  // 10:04:59 join, 10:05:00 shows the name again. A new day's line or a recalled message in
  // between also breaks the run.
  const goesOn = !isNewDay && !before?.recalled && isSameWriter && (ts ?? 0) - (before?.ts ?? 0) < 300_000
  // Settled at drawing time: whether holding does anything depends on the selection as it is now,
  // so a change of selection needs a fresh drawing.
  const hold = onHold(chat, message)
  return html`${day}
    <div
      class="said ${own ? 'own' : ''} ${goesOn ? 'on' : ''} ${isFound ? 'found' : ''}"
      @click=${chooser(message)}
      @pointerdown=${(event: PointerEvent) => hold && onLongPress(event, hold)}
      @contextmenu=${(event: Event) => hold && !isMarking() && (event.preventDefault(), hold())}
    >
      ${selection && tick(selection.has(message))} ${!own && avatar({ name })}
      <div>
        ${!own && !goesOn && html`<small class="who">${name}</small>`} ${content(chat, message)}
        <small class="state num">${time}${own && stateOf(chat, message)}</small>
      </div>
    </div>`
}

/** What a long press or the mouse's second button does: it opens a voice message's menu, or begins a selection. */
function onHold(chat: Chat, message: Message) {
  if (selection) return undefined
  if (message.voice) return () => messageMenu(chat, message)
  // Without a `ckey` nothing can be selected for forwarding, so holding does nothing here and the
  // browser keeps its own context menu.
  if (!chat.ckey) return undefined
  return () => beginChoosing(message)
}

/** While the user is choosing, a tap anywhere on a message only ticks it. */
const chooser = (message: Message) => ({
  capture: true,
  // lit-html hands the object's `capture` to addEventListener, so this runs before the buttons and
  // links inside the message and can stop the click from reaching them.
  handleEvent(event: Event) {
    if (!selection) return
    event.preventDefault()
    event.stopPropagation()
    toggleChosen(message)
  },
})

const tick = (isChosen: boolean) =>
  html`<button class="ticker" aria-label="选择这条消息" aria-pressed=${isChosen}>
    ${isChosen ? '✓' : ''}
  </button>`

/** Who marks a text wants to copy it. */
const isMarking = () => getSelection()?.isCollapsed === false

/**
 * The order of the cases matters: a refusal outranks everything, a message that couldn't be stored
 * outranks one that merely waits, and a read count shows only when none of these hold.
 */
function stateOf(chat: Chat, message: Message) {
  const { refused, waits, readN, total = 0 } = message
  if (refused) {
    return html`<span class="bad">❗ ${refused}</span> ${link('重新发送', () => sendAgain(chat, message))}`
  }
  if (unsaved.has(message)) return html`<span class="bad">发送中，本机存储已满，送达前请不要关闭页面</span>`
  if (waits) return html`<span class="waits">发送中，联网后自动送达</span>`
  if (readN === undefined) return false
  // With 3 of 5 readers this shows "已读 3/5", with 5 of 5 the double tick. A missing total counts
  // as 0, so any count then reads as seen by all.
  const receipt =
    readN >= total ? html`<span class="seen">✓✓ 全部已读</span>` : html`<span>✓ 已读 ${readN}/${total}</span>`
  return link(html`${receipt} ›`, () => showRead(chat, message))
}

function content(chat: Chat, message: Message): View {
  const { t, at, loc, code, file } = message
  const openMenu = () => {
    // The click that ends the marking of a text must not cover it with the menu.
    if (!isMarking()) messageMenu(chat, message)
  }
  // This has to come before the test for `file`: a voice message carries its sound as a file and
  // would otherwise be drawn as an attachment.
  if (message.voice) return voiceBubble(chat, message)
  if (code) {
    return html`<div class="code">
      <p><span>${code.lang || 'code'}</span>${link('复制', () => copyCode(message))}</p>
      <pre tabindex="0" @click=${openMenu}>${code.text}</pre>
    </div>`
  }
  if (file) return attachment(file, openMenu)
  return html`${loc && place(loc)}
    <p class="bubble" tabindex="0" @click=${openMenu}>${withMentions(t, at)}</p>`
}

/**
 * Splits the text into plain pieces and marked mentions by walking it once. Only names in the
 * message's own list are marked; any other "@" stays plain text.
 */
function withMentions(text: string, names: readonly string[] = []): View {
  if (!names.length) return text
  // The longer of two names that begin alike is meant where it stands.
  const mentions = names.toSorted((a, b) => b.length - a.length).map((name) => `@${name}`)
  const parts: View[] = []
  let plain = ''
  for (let at = 0; at < text.length;) {
    const mention = mentions.find((name) => text.startsWith(name, at))
    if (mention) {
      parts.push(plain, html`<mark>${mention}</mark>`)
      plain = ''
    } else plain += text[at]
    // Jumps over the whole mention, or one UTF-16 unit. The halves of an emoji are added to
    // `plain` one after the other and so come together again.
    at += mention?.length ?? 1
  }
  return [...parts, plain]
}

function place(loc: NonNullable<Message['loc']>) {
  // A place is either a written description or a pair of numbers, latitude first.
  if (typeof loc === 'string')
    return html`<div class="card-said">
      <b>📍 位置消息</b>
      <p>${loc}</p>
    </div>`
  const [latitude, longitude] = loc
  // The link takes the longitude first, the reverse of the order in the message.
  const map = mapLink(`${longitude},${latitude}`, '我的位置')
  return html`<div class="card-said">
    <b>📍 我的位置</b>
    <p class="num">经度 ${longitude.toFixed(5)} · 纬度 ${latitude.toFixed(5)}</p>
    ${map && html`<a href=${map} target="_blank" rel="noopener">🗺 打开地图</a>`}
  </div>`
}

const VIDEOS = ['mp4', 'mov', 'webm', 'avi', 'mkv']

function attachment(file: Attachment, openMenu: () => void) {
  // A name without a dot yields itself as the ending: "README" becomes "readme", which matches no
  // video and falls through to the plain card.
  const { name, size, ext = name.split('.').pop()!.toLowerCase() } = file
  const address = safeUrl(file.objUrl || file.dataUrl)
  if (address && isPictureName(`.${ext}`)) {
    return html`<figure>
      <button aria-label="查看图片 ${name}" @click=${() => previewImg(address)}>
        <img src=${address} alt=${name} />
      </button>
      <figcaption>${size} · 点击放大 ${link('更多', openMenu)}</figcaption>
    </figure>`
  }
  if (address && VIDEOS.includes(ext)) {
    return html`<figure>
      <video src=${address} controls playsinline preload="metadata"></video>
      <figcaption>
        ${size}
        <button
          class="link"
          title="播放倍速"
          @click=${({ target }: Event) => playFaster(target as HTMLElement)}
        >
          1x
        </button>
        ${link('更多', openMenu)}
      </figcaption>
    </figure>`
  }
  const [icon, colour, label] = fileMeta(name)
  // Either false or the function that opens the preview. A tap on the card previews where that is
  // possible and opens the menu otherwise; this is why the extra 更多 link appears only beside a
  // preview.
  const preview = canPreview(file) && (() => previewFileOf(file))
  return html`<div class="card-said file" tabindex="0" @click=${preview || openMenu}>
    <span class="lead">${icon}</span>
    <span
      ><b>${name}</b>
      <p>${tag(label, colour)} ${size}</p></span
    >
    ${
      (address || file.blob) &&
      html`<span @click=${(event: Event) => event.stopPropagation()}
        >${preview && link('👁 预览', preview)} ${link('⬇ 下载', () => downloadFile(file))}
        ${preview && link('更多', openMenu)}</span
      >`
    }
  </div>`
}

const RATES = [1, 1.25, 1.5, 2]

/** Plays the video of the same message at the next of the rates. */
function playFaster(button: HTMLElement) {
  const video = button.closest('figure')?.querySelector('video')
  if (!video) return toast('视频未加载', false)
  // 1 goes to 1.25, and 2 has no successor and goes back to 1. A rate that isn't in the list gives
  // index -1 and so also starts at 1.
  video.playbackRate = RATES[RATES.indexOf(video.playbackRate) + 1] ?? 1
  button.textContent = `${video.playbackRate}x`
}

/** A finger that rests on something. */
const REST = 480

/**
 * Runs `act` once a finger has rested for `REST` milliseconds. The listeners outlive the press on
 * purpose: the click that follows lifting the finger must still find `swallow` in place. They go
 * at the next press or key.
 */
function onLongPress(press: PointerEvent, act: () => void) {
  // The mouse has its second button for this, which arrives as `contextmenu` on the message.
  if (press.pointerType === 'mouse') return
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const timer = setTimeout(() => {
    // Lifting the finger is no tap, and the browser's own long press opens nothing a second time.
    for (const name of ['click', 'contextmenu']) addEventListener(name, swallow, options)
    act()
  }, REST)
  const moved = ({ clientX, clientY }: PointerEvent) => {
    // More than 8 pixels either way is scrolling or dragging, not resting.
    if (Math.abs(clientX - press.clientX) > 8 || Math.abs(clientY - press.clientY) > 8) clearTimeout(timer)
  }
  addEventListener('pointermove', moved, options)
  // These listen on the window in the capture phase, so a `contextmenu` stops the timer before the
  // message's own handler acts on it, and the action doesn't happen twice.
  for (const name of ['pointerup', 'pointercancel', 'contextmenu'])
    addEventListener(name, () => clearTimeout(timer), options)
  // The next press or key begins afresh.
  for (const name of ['pointerdown', 'keydown'])
    addEventListener(name, () => (clearTimeout(timer), listening.abort()), options)
}

function swallow(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}

/**
 * The one voice message that is playing, if any; the bubbles compare themselves with it to show
 * their state.
 */
let playing: { message: Message; audio: HTMLAudioElement } | undefined

function voiceBubble(chat: Chat, message: Message) {
  const isPlaying = playing?.message === message
  return html`<button
      class="bubble voice ${isPlaying ? 'playing' : ''}"
      aria-label="播放 ${message.voice} 秒语音"
      @click=${() => playVoice(message)}
    >
      <span>${isPlaying ? '⏸' : '▶'}</span>
      <span class="wave"><i></i><i></i><i></i><i></i><i></i></span>
      <span class="num">${message.voice}"</span>
    </button>
    <small class="transcript">
      ${message.txt || (transcribing.has(message) ? '识别中…' : link('转文字', () => voiceToText(chat, message)))}
    </small>`
}

function playVoice(message: Message) {
  const address = message.file?.objUrl
  if (!address) return
  playing?.audio.pause()
  const audio = new Audio(address)
  const rest = (fault?: string) => {
    // Pausing a sound that hasn't started yet rejects its `play()`. By then `playing` is cleared
    // or holds the next sound, so this late call changes nothing. It also keeps a fault from being
    // announced twice, by the event and by the promise.
    if (playing?.audio !== audio) return
    audio.pause()
    playing = undefined
    drawAgain()
    if (fault) toast(fault, false)
  }
  playing = { message, audio }
  audio.addEventListener('ended', () => rest())
  audio.addEventListener('error', () => rest('语音无法播放'))
  audio.play().catch(() => rest('语音无法播放'))
  leaving(() => rest())
}
