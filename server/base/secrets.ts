/** Secrets that the back end has to read again, such as a device's password. They are stored enciphered. */
import { createCipheriv, createDecipheriv, hash, randomBytes } from 'node:crypto'
import { refuse } from './refusal'

let key = randomBytes(32)

/** The operator's key. It is set at the start, and lies outside the database. */
export function useSecretKey(text: string) {
  key = hash('sha256', text, 'buffer')
}

/** Random bytes with which the next ones begin. Drawing them for each by itself would take longer than enciphering it. */
let drawn = Buffer.alloc(0)

/** No secret stays no secret, so a stored text tells whether one is set. */
export function encipher(secret: string, by: Buffer = key) {
  if (!secret) return ''
  if (!drawn.length) drawn = randomBytes(12_000)
  const start = drawn.subarray(0, 12)
  drawn = drawn.subarray(12)
  const cipher = createCipheriv('aes-256-gcm', by, start)
  const bytes = [cipher.update(secret), cipher.final()]
  return Buffer.concat([start, cipher.getAuthTag(), ...bytes]).toString('base64')
}

export function decipher(stored: string, by: Buffer = key) {
  if (!stored) return ''
  try {
    const bytes = Buffer.from(stored, 'base64')
    const cipher = createDecipheriv('aes-256-gcm', by, bytes.subarray(0, 12)).setAuthTag(
      bytes.subarray(12, 28),
    )
    return Buffer.concat([cipher.update(bytes.subarray(28)), cipher.final()]).toString()
  } catch {
    return refuse('已保存的密钥无法读取（服务器密钥已更换），请重新填写')
  }
}
