import type { Picture } from './decoder-worker'

export type Decoder = ReturnType<typeof openDecoder>

/** Starts the QR decoder. It is fetched only now, and what it hasn't answered when it is closed stays unanswered. */
export function openDecoder() {
  const worker = new Worker(new URL('./decoder-worker.ts', import.meta.url), { type: 'module' })
  const waiting: ((answer: never) => void)[] = []
  const nextAnswer = <Answer>() => new Promise<Answer>((done) => waiting.push(done))
  worker.addEventListener('message', ({ data }) => waiting.shift()?.(data as never))
  worker.addEventListener('error', () => waiting.shift()?.(false as never))
  const hasLoaded = nextAnswer<boolean>()

  return {
    hasLoaded,
    close: () => worker.terminate(),

    /** The text of the code in the picture, drawn at that size; empty when there is none. */
    async read(source: CanvasImageSource, width: number, height: number, tryInvert: boolean) {
      if (!(await hasLoaded)) return ''
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const pen = canvas.getContext('2d', { willReadFrequently: true })!
      // What is transparent in a picture would otherwise count as black.
      pen.fillStyle = '#fff'
      pen.fillRect(0, 0, width, height)
      pen.drawImage(source, 0, 0, width, height)
      const pixels = pen.getImageData(0, 0, width, height)
      worker.postMessage({ pixels, tryInvert } satisfies Picture, [pixels.data.buffer])
      return (await nextAnswer<string>()) || ''
    },
  }
}
