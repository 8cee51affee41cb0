/** Signing this device in by a phone: the card shows a code, and asks whether the phone has confirmed it. */
import { render } from 'lit-html'
import { $ } from '../../kit/dom'
import { html, type View } from '../../kit/page'
import { device } from '../storage/device'
import { thisDevice } from '../platform/identity'
import { backend } from '../../kit/backend'
import { apiGet, apiPost, settled } from '../requests/rest'
import { cloudEnter } from '../session/session'
import { state } from '../session/user'

const PAUSE = 2000
const POLLS = 60
const EXPIRED = '二维码已过期，请点「刷新二维码」'

let timer: ReturnType<typeof setInterval> | undefined
/** What the panel shows: the picture or a text in its place, and the line under it. */
const panel = { image: '' as View, tip: '' as View }

function draw(change: Partial<typeof panel>) {
  Object.assign(panel, change)
  render(
    html`<div id="qrLoginImg">${panel.image}</div>
      <p id="qrLoginTip" class="note" role="status">${panel.tip}</p>
      <div class="actions">
        <button type="button" class="btn" @click=${backToPassword}>返回密码登录</button>
        <button type="button" class="btn main" @click=${newCode}>刷新二维码</button>
      </div>`,
    $('#qrLoginPanel')!,
  )
}

/** What had the focus before the panel took the card's place. */
let before: Element | null = null

export function showQrLogin() {
  before = document.activeElement
  const card = $('#login form')!
  if (!$('#qrLoginPanel')) {
    const place = document.createElement('div')
    place.id = 'qrLoginPanel'
    card.append(place)
  }
  $('#qrLoginPanel')!.hidden = false
  card.classList.add('by-phone')
  const code = newCode()
  $('#qrLoginPanel button')!.focus()
  return code
}

function backToPassword() {
  clearInterval(timer)
  $('#login form')!.classList.remove('by-phone')
  $('#qrLoginPanel')!.hidden = true
  if (before instanceof HTMLElement) before.focus()
}

/** Counts the codes asked for, so that an answer about an old one changes nothing on the panel. */
let newest = 0

async function newCode() {
  clearInterval(timer)
  const mine = ++newest
  draw({ image: '生成中…', tip: '' })
  const reply = await settled(apiPost('/qrlogin/new', thisDevice()))
  if (mine !== newest) return
  if (!reply.ok) return draw({ image: reply.offline ? '网络异常，请重试' : '二维码生成失败' })
  const { ticket } = reply.data
  draw({
    image: html`<img
      src=${backend(`/api/qrlogin/qr?t=${ticket}&_=${Date.now()}`)}
      alt="扫码登录"
      @error=${() => draw({ image: '二维码生成失败' })}
    />`,
    tip: html`打开「岚峪」App → 右上角扫码<br />扫描后点「确认登录」`,
  })
  // Left while the ticket was on its way.
  if ($('#qrLoginPanel')!.hidden) return
  let polls = 0
  timer = setInterval(() => {
    if (++polls <= POLLS) return poll(ticket, mine)
    clearInterval(timer)
    draw({ tip: EXPIRED })
  }, PAUSE)
}

async function poll(ticket: string, mine: number) {
  const reply = await settled(apiGet(`/qrlogin/poll?ticket=${ticket}&_=${Date.now()}`))
  if (!reply.ok || reply.data.status === 'waiting') return
  if (mine === newest) clearInterval(timer)
  // A confirmation that comes late still signs in, unless someone has entered meanwhile.
  if (reply.data.status === 'ok') return state.auth || enterWith(reply.data.token)
  if (mine === newest) draw({ tip: EXPIRED })
}

async function enterWith(token: string) {
  draw({ tip: '✅ 已授权，正在进入…' })
  device.set('ly_token', token)
  const reply = await settled(apiGet('/me'))
  if (!reply.ok)
    return draw({ tip: reply.offline ? '网络异常，请重试' : `登录失败：${reply.msg || '凭证无效'}` })
  try {
    cloudEnter({ token, ...reply.data })
  } catch (error) {
    draw({ tip: `进入失败：${(error as Error).message}` })
  }
}
