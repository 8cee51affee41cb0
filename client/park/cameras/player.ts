import type Hls from 'hls.js'
import { toast } from '../../kit/page'

/** Plays an HLS stream until the answered function is called. The player loads only where the browser has none. */
export function playHls(
  video: HTMLVideoElement,
  url: string,
  says: { unsupported: string; notLoaded: string },
) {
  let player: Hls | undefined
  let isStopped = false
  const start = () => video.play().catch(() => {})
  const broke = () => isStopped || toast('视频流已中断', false)

  async function loadPlayer() {
    const Player = (await import('hls.js/light').catch(() => undefined))?.default
    if (isStopped) return
    if (!Player?.isSupported()) return toast(Player ? says.unsupported : says.notLoaded, false)
    // The content security policy allows no worker that is made from a text.
    player = new Player({ enableWorker: false })
    player.on(Player.Events.MANIFEST_PARSED, start)
    player.on(Player.Events.ERROR, (_, { fatal }) => fatal && broke())
    player.loadSource(url)
    player.attachMedia(video)
  }

  if (video.canPlayType('application/vnd.apple.mpegurl')) {
    video.addEventListener('error', broke, { once: true })
    video.src = url
    void start()
  } else void loadPlayer()

  return () => {
    isStopped = true
    player?.destroy()
    // Without this, a browser goes on reading the stream of a video that has left the page.
    video.removeAttribute('src')
    video.load()
  }
}
