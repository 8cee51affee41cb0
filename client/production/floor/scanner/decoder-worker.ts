/**
 * Reads QR codes beside the page, so that the camera's picture stays fluid on a slow phone. The pages' content security
 * policy allows no WebAssembly, and a worker is not under it.
 */
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'
import wasm from 'zxing-wasm/reader/zxing_reader.wasm?url'

export interface Picture {
  pixels: ImageData
  /** Looks for a light code on a dark ground too. */
  tryInvert: boolean
}

// The first message says whether the decoder has loaded. Each further one is the text of a picture's code, or "".
prepareZXingModule({ overrides: { locateFile: () => wasm }, fireImmediately: true }).then(
  () => postMessage(true),
  () => postMessage(false),
)

addEventListener('message', async ({ data: { pixels, tryInvert } }: MessageEvent<Picture>) => {
  const options = {
    formats: ['QRCode' as const],
    maxNumberOfSymbols: 1,
    tryInvert,
    textMode: 'Plain' as const,
  }
  const [code] = await readBarcodes(pixels, options).catch(() => [])
  postMessage(code?.text ?? '')
})
