/*
 * Holds the cipher and the key derivation to published test vectors, then takes a text through
 * encipher and decipher. Keys and nonces are fixed for the vectors, while encipher draws its own
 * nonce, so there only the form can be matched.
 */
import { expect, test } from 'vitest'
import { chachaBlock, chachaXor, cipherOf, deriveKey } from './vault'

const bytes = (hex: string) => Uint8Array.from(hex.match(/../g)!, (byte) => Number.parseInt(byte, 16))
const hex = (data: Uint8Array) => Array.from(data, (byte) => byte.toString(16).padStart(2, '0')).join('')
const KEY = Uint8Array.from({ length: 32 }, (_, at) => at)

test('the key stream of RFC 8439, section 2.3.2', () => {
  expect(hex(chachaBlock(KEY, 1, bytes('000000090000004a00000000')))).toBe(
    '10f1e7e4d13b5915500fdd1fa32071c4c7d1f4c733c068030422aa9ac3d46c4e' +
      'd2826446079faa0914c2d705d98b02a2b5129cd1de164eb9cbd083e8a2503c4e',
  )
})

test('the text of RFC 8439, section 2.4.2, which begins at block 1', () => {
  const text =
    "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it."
  // The counter in chachaXor starts at 0. The 64 empty bytes use up block 0, the text meets block
  // 1 as in the RFC, and slice(64) drops the filler.
  const data = new Uint8Array(64 + text.length)
  data.set(new TextEncoder().encode(text), 64)
  expect(hex(chachaXor(KEY, bytes('000000000000004a00000000'), data).slice(64))).toBe(
    '6e2e359a2568f98041ba0728dd0d6981e97e7aec1d4360c20a27afccfd9fae0b' +
      'f91b65c5524733ab8f593dabcd62b3571639d624e65152ab8f530c359f0861d8' +
      '07ca0dbf500d6a6156a38e088a22b65e52bc514d16ccf806818ce91ab7793736' +
      '5af90bbf74a35be6b40b8eedf2785e42874d',
  )
})

test.each([
  ['passwd', 'salt', 1, '55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc'],
  ['Password', 'NaCl', 80_000, '4ddcd8f60b98be21830cee5ef22701f9641a4418d04c0414aeff08876b34ab56'],
])('the derived keys of RFC 7914, section 11: %s', async (password, salt, rounds, key) => {
  expect(hex(await deriveKey(password, new TextEncoder().encode(salt), rounds))).toBe(key)
})

test('a text comes back from its enciphered form; another key and a damaged form give no such text', () => {
  const text = '工资 <8500> "陈国梁" 🔒'
  const form = cipherOf(KEY).encipher(text)
  expect(form).toMatch(/^ENC1:[\w+/]{16}:[\w+/]+=*$/)
  expect(cipherOf(KEY).decipher(form)).toBe(text)
  // A wrong key yields garbled text instead of null, which is why the vault compares its
  // deciphered check with a marker.
  expect(cipherOf(KEY.slice().fill(7)).decipher(form)).not.toBe(text)
  // The first form lacks a third part; the second has three, but "?" isn't Base64.
  expect([cipherOf(KEY).decipher('ENC1:abc'), cipherOf(KEY).decipher('ENC1:?:?')]).toEqual([null, null])
})
