import { randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto'

const COST = 16384
const LENGTH = 32

/** `scrypt`, the salt and the key, so that the cost can rise later without locking anyone out. */
export async function hashPassword(password: string) {
  const salt = randomBytes(16)
  return `scrypt:${COST}:${salt.toString('base64')}:${(await derive(password, salt, COST)).toString('base64')}`
}

/** Takes as long for an account that doesn't exist, so that the time doesn't tell. */
export async function passwordFits(password: string, stored: string | undefined) {
  const [, cost, salt = '', key = ''] = stored?.split(':') ?? []
  const derived = await derive(password, Buffer.from(salt, 'base64'), Number(cost) || COST)
  const known = Buffer.from(key, 'base64')
  return known.length === LENGTH && timingSafeEqual(derived, known)
}

/** Ten letters and digits, none of which is easily taken for another. */
export function madeUpPassword(): string {
  const letters = 'abcdefghjkmnpqrstuvwxyz23456789'
  const password = Array.from({ length: 10 }, () => letters[randomInt(letters.length)]).join('')
  return /\d/.test(password) && /[a-z]/.test(password) ? password : madeUpPassword()
}

function derive(password: string, salt: Buffer, cost: number) {
  return new Promise<Buffer>((done, failed) =>
    scrypt(password, salt, LENGTH, { N: cost }, (error, key) => (error ? failed(error) : done(key))),
  )
}
