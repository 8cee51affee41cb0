/** Answers the bytes of a presentation with its slides, or with null when they can't be read. */
import { strFromU8, unzipSync } from 'fflate'

export interface Slide {
  number: number
  xml: string
}

const numberOf = (name: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1])

addEventListener('message', ({ data }: MessageEvent<Uint8Array>) => {
  try {
    const slides = unzipSync(data, { filter: ({ name }) => numberOf(name) >= 0 })
    postMessage(
      Object.entries(slides).map(([name, xml]): Slide => ({ number: numberOf(name), xml: strFromU8(xml) })),
    )
  } catch {
    postMessage(null)
  }
})
