/**
 * The data vault: its key, its cipher, and the ways in which the stored entries change with it. Each way may be
 * broken off at any point, by a closed page or a full device: what stands stays readable, and the next unlock
 * finishes the work.
 */
import { fromBase64, toBase64 } from '../../kit/base64'
import {
  type Cipher,
  device,
  hasCipher,
  isEnciphered,
  isProtected,
  type Kept,
  raw,
  useCipher,
} from './device'
import { SECURITY, canEncrypt, saveSecurity } from '../session/security'

const MARKER = 'LYVAULT'
const ROUNDS = 150_000
/** The enciphered marker: the key that deciphers it is the one under which the entries stand. */
const CHECK = 'ly_dk_check'
/** Stands while the entries pass from one key to the next. */
const CHANGE = 'ly_dk_change'

interface Key {
  bytes: Uint8Array
  cipher: Cipher
}

export function vaultOn() {
  return SECURITY.vaultEnc
}

/**
 * Derives the key and puts it under the device store. "bad": the password isn't the one that the stored data were
 * enciphered with. False: there was no password, or nothing to derive a key with.
 */
export async function vaultUnlock(password: string): Promise<'ok' | 'bad' | false> {
  const key = await keyOf(password)
  if (!key) return false
  if (!fits(key)) {
    useCipher(undefined)
    return 'bad'
  }
  return open(key) ? 'ok' : false
}

function open({ cipher }: Key) {
  if (SECURITY.vaultEnc && !isEnciphered(raw(CHECK)) && !put(CHECK, cipher.encipher(MARKER))) return false
  if (!finishChange(cipher)) return false
  useCipher(cipher)
  if (SECURITY.vaultEnc) encipherAll()
  return true
}

/** True also while there is no check: the first key is the right one. */
function fits({ cipher }: Key) {
  const check = raw(CHECK)
  return !isEnciphered(check) || cipher.decipher(check) === MARKER
}

/** Enciphers what the vault protects. "full": the enciphered form found no room, and all is as it was. */
export async function vaultTurnOn(password: string): Promise<Kept | 'bad' | false> {
  const key = await keyOf(password)
  if (!key) return false
  // A check that an earlier vault left behind says nothing once all is plain.
  if (!protectedKeys().some((entry) => isEnciphered(raw(entry)))) device.remove(CHECK)
  if (!fits(key)) return 'bad'
  if (!put(CHECK, key.cipher.encipher(MARKER))) return 'full'
  SECURITY.vaultEnc = true
  const saved = saveSecurity()
  if (open(key) && saved && encipherAll()) return 'kept'
  vaultTurnOff()
  return 'full'
}

/** Gives the entries back as plain text. "locked": that needs the key. "full": all is as it was. */
export function vaultTurnOff(): Kept {
  if (!hasCipher()) return 'locked'
  for (const entry of protectedKeys()) {
    const text = device.get(entry)
    if (text !== null && put(entry, text)) continue
    // Damaged beyond reading: kept under another name, so that its owner can begin anew.
    if (text === null && put(`${entry}.unreadable`, raw(entry)!)) device.remove(entry)
    else return (encipherAll(), 'full')
  }
  SECURITY.vaultEnc = false
  saveSecurity()
  device.remove(CHECK)
  return 'kept'
}

/** Enciphers the entries under a new password. "bad": the old one isn't theirs, and they stay as they are. */
export async function vaultRekey(oldPassword: string, newPassword: string): Promise<Kept | 'bad' | false> {
  if (!SECURITY.vaultEnc) return 'kept'
  const [from, to] = [await keyOf(oldPassword), await keyOf(newPassword)]
  if (!from || !to) return false
  if (!fits(from)) return 'bad'
  if (!open(from)) return 'full'
  // The nonce that each entry has now tells later whether it has passed to the new key.
  const nonces = protectedKeys().map((entry) => [entry, nonceOf(raw(entry))])
  const change = JSON.stringify({ from: toBase64(from.bytes), nonces })
  if (!put(CHANGE, to.cipher.encipher(change)) || !put(CHECK, to.cipher.encipher(MARKER))) {
    device.remove(CHANGE)
    return 'full'
  }
  return open(to) ? 'kept' : 'full'
}

/** Takes the entries that still stand under the former key to this one. */
function finishChange(cipher: Cipher) {
  const change = raw(CHANGE)
  if (change === null) return true
  for (const [entry, nonce, former] of entriesLeft(cipher.decipher(change))) {
    const text = raw(entry)
    if (isEnciphered(text) && nonceOf(text) === nonce) {
      if (!put(entry, cipher.encipher(former.decipher(text)!))) return false
    }
  }
  device.remove(CHANGE)
  return true
}

function entriesLeft(change: string | null): [entry: string, nonce: string, former: Cipher][] {
  try {
    const { from, nonces } = JSON.parse(change!) as { from: string; nonces: [string, string][] }
    const former = cipherOf(fromBase64(from))
    return nonces.map(([entry, nonce]) => [entry, nonce, former])
  } catch {
    // Written under a key that never came into force.
    return []
  }
}

function nonceOf(text: string | null) {
  return text?.split(':', 2)[1]
}

/** False when the device has no room for all of them. */
function encipherAll() {
  return protectedKeys().every(
    (entry) => isEnciphered(raw(entry)) || device.set(entry, raw(entry)!) === 'kept',
  )
}

/** What the vault protects on this device, for each of its companies. */
export function protectedKeys() {
  return Object.keys(localStorage).filter(isProtected)
}

function put(key: string, text: string) {
  try {
    localStorage.setItem(key, text)
    return true
  } catch {
    return false
  }
}

// Another page of this browser has changed the key: what this one would write under the old one could never be read.
addEventListener('storage', ({ key }) => key === CHECK && useCipher(undefined))

async function keyOf(password: string): Promise<Key | undefined> {
  if (!password || !canEncrypt()) return undefined
  try {
    const bytes = await deriveKey(password, salt())
    return { bytes, cipher: cipherOf(bytes) }
  } catch {
    return undefined
  }
}

function salt() {
  const stored = device.get('ly_dk_salt')
  if (stored) return fromBase64(stored)
  const fresh = crypto.getRandomValues(new Uint8Array(16))
  // Under a salt that is gone with the page, nothing must be enciphered.
  if (device.set('ly_dk_salt', toBase64(fresh)) !== 'kept') throw new Error('no-room')
  return fresh
}

export async function deriveKey(password: string, salt: Uint8Array<ArrayBuffer>, iterations = ROUNDS) {
  const material = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, [
    'deriveBits',
  ])
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations },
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
      return `ENC1:${toBase64(nonce)}:${toBase64(chachaXor(key, nonce, new TextEncoder().encode(text)))}`
    },
    decipher(text) {
      const [, nonce, data] = text.split(':')
      if (nonce === undefined || data === undefined) return null
      try {
        return new TextDecoder().decode(chachaXor(key, fromBase64(nonce), fromBase64(data)))
      } catch {
        return null
      }
    },
  }
}

export function chachaXor(key: Uint8Array, nonce: Uint8Array, data: Uint8Array) {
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
export function chachaBlock(key: Uint8Array, counter: number, nonce: Uint8Array) {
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
