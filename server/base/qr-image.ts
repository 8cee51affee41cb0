import { encode } from 'uqr'
import { greyPng } from './png'

/** A QR code as a black and white PNG. */
export function qrPng(text: string): Buffer {
  const scale = 8 // pixels to a module
  const { data } = encode(text, { ecc: 'M', border: 2 })
  const side = data.length * scale
  // One bit a pixel, 1 for white; each line begins with its filter, which is none.
  const line = 1 + Math.ceil(side / 8)
  const pixels = Buffer.alloc(line * side)
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      const dark = data[Math.floor(y / scale)]![Math.floor(x / scale)]
      if (!dark) pixels[y * line + 1 + (x >> 3)]! |= 0x80 >> (x & 7)
    }
  }
  return greyPng(side, side, 1, pixels)
}
