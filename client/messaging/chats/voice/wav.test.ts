/*
 * Checks the WAV writer on known samples past its 44-byte header, then the whole conversion by
 * feeding its own output back through the browser's decoder.
 */
import { expect, test } from 'vitest'
import { blobToWav, wavOf } from './wav'

test('samples are limited and cut toward zero', async () => {
  const bytes = await wavOf(Float32Array.of(-2, -0.5, 0.5, 2)).arrayBuffer()
  expect([...new Int16Array(bytes, 44)]).toEqual([-32_768, -16_384, 16_383, 32_767])
})

test("a second of sound passes the browser's decoder and stays a second; other bytes fail", async () => {
  // 16,000 samples of two bytes each, plus the header of 44, make 32,044 bytes.
  expect((await blobToWav(wavOf(new Float32Array(16_000).fill(0.25)))).size).toBe(32_044)
  await expect(blobToWav(new Blob(['no sound']))).rejects.toThrow(/decode/)
})
