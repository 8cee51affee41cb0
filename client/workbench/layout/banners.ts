/** The company's pictures and videos at the head of the workbench, one after the other. */
import { repeat } from 'lit-html/directives/repeat.js'
import type { Banner } from '../../../api/workbench/workbench'
import { part } from '../../kit/drawing'
import { drawAgain } from '../../kit/following'
import { pictureUrl } from '../../kit/links'
import { html, type View } from '../../kit/page'
import { leaving } from '../../shell/routing/routing'

const lessMotion = matchMedia('(prefers-reduced-motion: reduce)')
let shown = 0
/** What didn't load is left out until the workbench is opened again. */
const broken = new Set<string>()
let timer: ReturnType<typeof setInterval> | undefined

export function bannersView(banners: readonly Banner[]): View {
  return part(() => slides(banners.filter(({ url }) => !broken.has(url))))
}

function slides(banners: readonly Banner[]) {
  if (!banners.length) return false
  const isOn = (at: number) => at === shown % banners.length
  const dot = (_: Banner, at: number) =>
    html`<button
      class=${isOn(at) ? 'on' : ''}
      aria-label="第 ${at + 1} 张"
      @click=${() => showBanner(at)}
    ></button>`
  const slide = (banner: Banner, at: number) =>
    html`<figure class=${isOn(at) ? 'on' : ''} aria-hidden=${!isOn(at)}>
      ${media(banner, leaveOut)} ${banner.title && html`<figcaption>${banner.title}</figcaption>`}
    </figure>`
  return html`<section class="banners" aria-label="企业风采">
    ${repeat(banners, ({ id }) => id, slide)} ${banners.length > 1 && html`<nav>${banners.map(dot)}</nav>`}
  </section>`
}

function leaveOut({ url }: Banner) {
  broken.add(url)
  drawAgain()
}

/** The picture or video alone; also the preview in the banner manager. */
export function media(banner: Banner, failed?: (banner: Banner) => void) {
  const { type, url, title } = banner
  const address = pictureUrl(url)
  const fail = () => failed?.(banner)
  return type === 'video'
    ? html`<video
        src=${address}
        .muted=${true}
        ?controls=${lessMotion.matches}
        loop
        playsinline
        @error=${fail}
      ></video>`
    : html`<img src=${address} alt=${title} @error=${fail} />`
}

function showBanner(at: number) {
  shown = at
  drawAgain()
  setTimeout(playShown)
}

function playShown() {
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
export function startBanners(count: number) {
  clearInterval(timer)
  if (!count) return
  leaving(() => broken.clear())
  showBanner(0)
  if (count === 1 || lessMotion.matches) return
  timer = setInterval(() => showBanner(shown + 1), 4500)
  leaving(() => clearInterval(timer))
}
