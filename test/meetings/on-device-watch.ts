/** Watches what a page takes from its device, to tell whether all of it was given back. */
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import type { Page } from 'playwright-core'

/** A built script is named after its source file. */
const SCRIPTS = readdirSync('client/meetings', { recursive: true, encoding: 'utf8' })
  .map((path) => basename(path, '.ts'))
  // The reminder of booked meetings and the socket for incoming calls go on for as long as the page lives.
  .filter((name) => !['meetings', 'screens', 'socket'].includes(name))
  // Most of their timers are set through the kit's `Timers`.
  .concat('timers')

/**
 * Timers and animation frames count when a script of calls, meetings or streams has set them: those of the bars and the
 * chats go on by right. With `asking`, the camera waits for `allow`, as it does for a user's consent.
 */
export async function watchDevice(page: Page, { asking = false } = {}) {
  const watch = await page.evaluateHandle(
    ({ asking, scripts }) => {
      const held = new Map<unknown, string>()
      const tracks: MediaStreamTrack[] = []
      const sounds: AudioContext[] = []
      const anything = window as any

      for (const [set, clear, repeats] of [
        ['setTimeout', 'clearTimeout', false],
        ['setInterval', 'clearInterval', true],
        ['requestAnimationFrame', 'cancelAnimationFrame', false],
      ] as const) {
        const [start, stop] = [anything[set].bind(window), anything[clear].bind(window)]
        anything[set] = (act: () => void, ms?: number) => {
          const script = /\/assets\/(\S+?)-[\w-]{8}\.js/.exec(new Error().stack!)?.[1] ?? ''
          const id = start((...given: []) => (repeats || held.delete(set + id), act(...given)), ms)
          if (scripts.includes(script)) held.set(set + id, `timer ${set} ${ms ?? ''}`)
          return id
        }
        anything[clear] = (id: number) => (held.delete(set + id), stop(id))
      }

      const { createObjectURL, revokeObjectURL } = URL
      URL.createObjectURL = (file) => {
        const address = createObjectURL(file)
        held.set(address, 'object address')
        return address
      }
      URL.revokeObjectURL = (address) => (held.delete(address), revokeObjectURL(address))

      anything.AudioContext = class extends AudioContext {
        constructor() {
          super()
          sounds.push(this)
        }
      }
      anything.SpeechRecognition = class extends EventTarget {
        start = () => held.set(this, 'speech recogniser')
        abort = () => held.delete(this)
      }

      let allow = () => {}
      const allowed = asking && new Promise<void>((go) => (allow = go))
      const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
      navigator.mediaDevices.getUserMedia = async (wanted) => {
        await allowed
        const stream = await open(wanted)
        tracks.push(...stream.getTracks())
        return stream
      }

      const live = () => [
        ...held.values(),
        ...tracks.filter(({ readyState }) => readyState === 'live').map(({ kind }) => `${kind} track`),
        ...sounds.filter(({ state }) => state !== 'closed').map(() => 'sound output'),
      ]
      return { live, tracks, allow }
    },
    { asking, scripts: SCRIPTS },
  )

  return {
    live: () => watch.evaluate(({ live }) => live()),
    /** How many tracks were ever opened. */
    opened: () => watch.evaluate(({ tracks }) => tracks.length),
    allow: () => watch.evaluate(({ allow }) => allow()),
  }
}
