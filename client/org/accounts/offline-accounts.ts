/**
 * Who may sign in on this device alone, while the back end can't be reached: everyone who has signed in here by
 * password, until the back end turns them away. Kept is a salted hash that takes long to try, never the password.
 */
import { ROLE_NAMES } from '../../../api/rights'
import type { RoleText } from '../../../api/org/accounts'
import type { Company, Session, User } from '../../../api/shell/session'
import { fromBase64, toBase64 } from '../../kit/base64'
import { device } from '../../shell/storage/device'
import { canEncrypt } from '../../shell/session/security'
import { roleNamed, roleOfMember } from '../../shell/session/user'
import { deriveKey } from '../../shell/storage/vault'

const KEY = 'ly_acc_v1'
const ROUNDS = 300_000

interface Kept {
  id: number
  u: string
  ph: string
  n: string
  r: RoleText
  st: '启用'
  company: Company
  salt: string
  hash: string
}

/** Newest first: who works in several companies comes back to the last one. */
const kept = () => device.read<Kept[]>(KEY, [])

export async function remember({ user, company }: Session, password: string) {
  if (!canEncrypt()) return
  const salt = toBase64(crypto.getRandomValues(new Uint8Array(16)))
  const hash = await hashOf(password, salt)
  const { id, account, phone, name, role } = user
  const now: Kept = {
    id,
    u: account || phone,
    ph: phone,
    n: name,
    r: ROLE_NAMES[roleOfMember(role)],
    st: '启用',
    company,
    salt,
    hash,
  }
  const others = kept().filter((each) => each.id !== id || each.company.id !== company.id)
  // The one password opens all companies of the account.
  device.write(KEY, [now, ...others.map((each) => (each.id === id ? { ...each, salt, hash } : each))])
}

export async function findHere(login: string, password: string) {
  const found = await fitting(login, password)
  if (!found) return undefined
  const { id, u, n, r, company } = found
  // The lists of that company are the ones to work with, and in them the user's own.
  device.write('ly_company', company)
  device.write('ly_user', { id, name: n })
  return { name: n, role: roleNamed(r), account: { u, n, r, companyName: company.name } }
}

/** The back end has refused what this device would accept: the password was changed, or the account disabled. */
export async function refused(login: string, password: string) {
  const found = await fitting(login, password)
  if (found) forget(found)
}

export function forget({ id }: Pick<User, 'id'>) {
  device.write(
    KEY,
    kept().filter((each) => each.id !== id),
  )
}

async function fitting(login: string, password: string) {
  if (!canEncrypt()) return undefined
  for (const each of kept()) {
    if (each.u !== login && each.ph !== login) continue
    if ((await hashOf(password, each.salt)) === each.hash) return each
  }
  return undefined
}

async function hashOf(password: string, salt: string) {
  return toBase64(await deriveKey(password, fromBase64(salt), ROUNDS))
}
