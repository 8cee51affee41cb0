/** Answers the bytes of a word-processing document with its markup, or with null when they can't be read. */
import mammoth from 'mammoth'
import { withTrueSizes } from './archive'

addEventListener('message', async ({ data }: MessageEvent<Uint8Array<ArrayBuffer>>) => {
  try {
    postMessage((await mammoth.convertToHtml({ arrayBuffer: withTrueSizes(data).buffer })).value)
  } catch {
    postMessage(null)
  }
})
