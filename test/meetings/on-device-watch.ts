/** Watches what a page takes from its device, to tell whether all of it was given back. */
import type { Page } from 'playwright-core'

/**
 * Timers and animation frames count when a script that loads from now on has set them: those of the bars and the chats
 * go on by right. With `asking`, the camera waits for `allow`, as it does for a user's consent.
 */
export async function watchDevice(page: Page, { asking = false } = {}) {
  const watch = await page.evaluateHandle((asking) => {
    const known = new Set(performance.getEntriesByType('resource').map(({ name }) => name))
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
        const script = /http\S+?\.js/.exec(new Error().stack!)?.[0]
        const id = start((...given: []) => (repeats || held.delete(set + id), act(...given)), ms)
        // The reminder of booked meetings looks once a minute for as long as the page lives.
        if (script && !known.has(script) && ms !== 60_000) held.set(set + id, `timer ${set} ${ms ?? ''}`)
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
  }, asking)

  return {
    live: () => watch.evaluate(({ live }) => live()),
    /** How many tracks were ever opened. */
    opened: () => watch.evaluate(({ tracks }) => tracks.length),
    allow: () => watch.evaluate(({ allow }) => allow()),
  }
}
