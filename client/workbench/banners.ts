/** The company's pictures and videos at the head of the workbench, one after the other. */
import { html, nothing } from 'lit-html'
import type { Banner } from '../../api/workbench'
import { type Parts, part } from '../kit/drawing'
import { pictureUrl } from '../kit/links'
import type { View } from '../kit/page'
import { leaving } from '../shell/routing'

const lessMotion = matchMedia('(prefers-reduced-motion: reduce)')
const parts: Parts = new Set()
let shown = 0
let timer: ReturnType<typeof setInterval> | undefined

export function dashBanner(banners: readonly Banner[]): View {
  if (!banners.length) return nothing
  return html`<section class="banners" aria-label="企业风采">${part(() => slides(banners), parts)}</section>`
}

function slides(banners: readonly Banner[]) {
  const dot = (_: Banner, at: number) =>
    html`<button
      class=${at === shown ? 'on' : ''}
      aria-label="第 ${at + 1} 张"
      @click=${() => dashBnShow(at, banners.length)}
    ></button>`
  return html`${banners.map(
    (banner, at) =>
      html`<figure class=${at === shown ? 'on' : ''} aria-hidden=${at !== shown}>
        ${media(banner)} ${banner.title ? html`<figcaption>${banner.title}</figcaption>` : nothing}
      </figure>`,
  )}
  ${banners.length > 1 ? html`<nav>${banners.map(dot)}</nav>` : nothing}`
}

/** The picture or video alone; also the preview in the banner manager. */
export function media({ type, url, title }: Banner) {
  const address = pictureUrl(url)
  return type === 'video'
    ? html`<video src=${address} .muted=${true} ?controls=${lessMotion.matches} loop playsinline></video>`
    : html`<img src=${address} alt=${title} />`
}

function dashBnShow(at: number, count: number) {
  shown = at % count
  for (const draw of parts) draw()
  for (const video of document.querySelectorAll<HTMLVideoElement>('.banners video')) {
    if (!video.closest('.on')) video.pause()
    else if (video.paused && !lessMotion.matches) {
      video.currentTime = 0
      // Some web views play nothing before the first tap.
      video.play().catch(() => {})
    }
  }
}

/** Begins with the first banner, once they are on the page; the next one follows every 4.5 s. */
export function dashBnStart(count: number) {
  clearInterval(timer)
  if (!count) return
  dashBnShow(0, count)
  if (count === 1 || lessMotion.matches) return
  timer = setInterval(() => dashBnShow(shown + 1, count), 4500)
  leaving(() => clearInterval(timer))
}
