/** The data vault's key and cipher: ChaCha20 (RFC 8439) under a key derived from the sign-in password. */
import { type Cipher, device, useCipher } from './device'
import { SEC, secCryptoOK } from './security'

const MARKER = 'LYVAULT'
const ROUNDS = 150_000

/**
 * Derives the key and puts it under the device store. "bad": the password isn't the one that the stored data were
 * enciphered with. False: there was no password, or nothing to derive a key with.
 */
export async function vaultUnlock(password: string): Promise<'ok' | 'bad' | false> {
  if (!password || !secCryptoOK()) return false
  try {
    const cipher = cipherOf(await deriveKey(password, salt()))
    const check = localStorage.getItem('ly_dk_check')
    if (check?.startsWith('ENC1:')) {
      if (cipher.decipher(check) !== MARKER) {
        useCipher(undefined)
        return 'bad'
      }
    } else if (SEC.vaultEnc) {
      localStorage.setItem('ly_dk_check', cipher.encipher(MARKER))
    }
    useCipher(cipher)
    return 'ok'
  } catch {
    return false
  }
}

function salt() {
  const stored = device.get('ly_dk_salt')
  if (stored) return _b64d(stored)
  const fresh = crypto.getRandomValues(new Uint8Array(16))
  device.set('ly_dk_salt', _b64e(fresh))
  return fresh
}

async function deriveKey(password: string, salt: Uint8Array<ArrayBuffer>) {
  const material = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, [
    'deriveBits',
  ])
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: ROUNDS },
    material,
    256,
  )
  return new Uint8Array(bits)
}

/** A text's enciphered form: "ENC1:", the nonce, ":" and the ciphertext, both in Base64. */
export function cipherOf(key: Uint8Array): Cipher {
  return {
    encipher(text) {
      const nonce = crypto.getRandomValues(new Uint8Array(12))
      return `ENC1:${_b64e(nonce)}:${_b64e(_chachaXor(key, nonce, new TextEncoder().encode(text)))}`
    },
    decipher(text) {
      const [, nonce, data] = text.split(':')
      if (nonce === undefined || data === undefined) return null
      try {
        return new TextDecoder().decode(_chachaXor(key, _b64d(nonce), _b64d(data)))
      } catch {
        return null
      }
    },
  }
}

export function _chachaXor(key: Uint8Array, nonce: Uint8Array, data: Uint8Array) {
  const out = new Uint8Array(data.length)
  const words = startWords(key, 0, nonce)
  const block = new Uint32Array(16)
  const bytes = new Uint8Array(block.buffer)
  for (let at = 0; at < data.length; at += 64) {
    mix(words, block)
    const end = Math.min(64, data.length - at)
    for (let i = 0; i < end; i++) out[at + i] = data[at + i]! ^ bytes[i]!
    words[12]!++
  }
  return out
}

/** One 64-byte block of the key stream. */
export function _chachaBlock(key: Uint8Array, counter: number, nonce: Uint8Array) {
  const block = new Uint32Array(16)
  mix(startWords(key, counter, nonce), block)
  return new Uint8Array(block.buffer)
}

/** All devices that run a browser store words with the lowest byte first, as the cipher wants them. */
function startWords(key: Uint8Array, counter: number, nonce: Uint8Array) {
  const words = new Uint32Array(16)
  words.set([0x61707865, 0x3320646e, 0x79622d32, 0x6b206574])
  words.set(new Uint32Array(key.slice().buffer), 4)
  words[12] = counter
  words.set(new Uint32Array(nonce.slice().buffer), 13)
  return words
}

function mix(start: Uint32Array, out: Uint32Array) {
  out.set(start)
  for (let round = 0; round < 10; round++) {
    quarter(out, 0, 4, 8, 12)
    quarter(out, 1, 5, 9, 13)
    quarter(out, 2, 6, 10, 14)
    quarter(out, 3, 7, 11, 15)
    quarter(out, 0, 5, 10, 15)
    quarter(out, 1, 6, 11, 12)
    quarter(out, 2, 7, 8, 13)
    quarter(out, 3, 4, 9, 14)
  }
  for (let i = 0; i < 16; i++) out[i]! += start[i]!
}

function quarter(x: Uint32Array, a: number, b: number, c: number, d: number) {
  x[a]! += x[b]!
  x[d] = turn(x[d]! ^ x[a]!, 16)
  x[c]! += x[d]!
  x[b] = turn(x[b]! ^ x[c]!, 12)
  x[a]! += x[b]!
  x[d] = turn(x[d]! ^ x[a]!, 8)
  x[c]! += x[d]!
  x[b] = turn(x[b]! ^ x[c]!, 7)
}

function turn(value: number, by: number) {
  return (value << by) | (value >>> (32 - by))
}

export function _b64e(bytes: Uint8Array) {
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

export function _b64d(text: string) {
  return Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
}
