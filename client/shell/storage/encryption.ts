/** Encryption with AES-GCM: contents kept on this device under a key of its own, and texts under a pass phrase. */
import { fromBase64, toBase64 } from '../../kit/base64'
import { device } from './device'
import { canEncrypt } from '../session/security'

/** A content under the device's key: the initialisation vector, and the ciphertext with its tag. */
export interface EncryptedBuffer {
  iv: number[]
  ct: ArrayBuffer
}

/** A text under a pass phrase. */
export interface EncryptedText {
  v: 1
  salt: number[]
  iv: number[]
  ct: string
}

const DEVICE_SALT = 'factory-device'

/** Made on first use; what is encrypted with it can only be read on this device. */
function deviceSecret() {
  const stored = device.get('ly_dev_key')
  if (stored) return stored
  const fresh = toBase64(crypto.getRandomValues(new Uint8Array(32)))
  // Under a secret that is gone with the page, nothing must be encrypted.
  if (device.set('ly_dev_key', fresh) !== 'kept') throw new Error('no-room')
  return fresh
}

let deviceKey: Promise<CryptoKey> | undefined

async function getDeviceKey() {
  if (!canEncrypt()) throw new Error('no-crypto')
  const secret = deviceSecret()
  return (deviceKey ??= keyOf(secret, bytesOf(DEVICE_SALT), 100_000))
}

export async function encryptContent(content: BufferSource): Promise<EncryptedBuffer> {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const ct = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await getDeviceKey(), content)
  return { iv: [...iv], ct }
}

/** Fails on what another device has encrypted, and on damaged data. */
export async function decryptContent({ iv, ct }: { iv: number[]; ct: BufferSource }): Promise<ArrayBuffer> {
  return crypto.subtle.decrypt({ name: 'AES-GCM', iv: new Uint8Array(iv) }, await getDeviceKey(), ct)
}

export async function encryptText(text: string, phrase: string): Promise<EncryptedText> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const key = await keyOf(phrase || deviceSecret(), salt, 120_000)
  const ct = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, bytesOf(text))
  return { v: 1, salt: [...salt], iv: [...iv], ct: toBase64(new Uint8Array(ct)) }
}

/** Fails on a wrong pass phrase and on damaged data. */
export async function decryptText({ salt, iv, ct }: EncryptedText, phrase: string) {
  const key = await keyOf(phrase || deviceSecret(), new Uint8Array(salt), 120_000)
  const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: new Uint8Array(iv) }, key, fromBase64(ct))
  return new TextDecoder().decode(text)
}

async function keyOf(phrase: string, salt: Uint8Array<ArrayBuffer>, iterations: number) {
  const material = await crypto.subtle.importKey('raw', bytesOf(phrase), 'PBKDF2', false, ['deriveKey'])
  return crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  )
}

function bytesOf(text: string) {
  return new TextEncoder().encode(text)
}
