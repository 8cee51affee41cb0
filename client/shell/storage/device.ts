/**
 * The device's storage, as every module reads and writes it. Two things happen on the way, from the first access
 * on: what belongs to a company is kept under that company's id, and what the data vault protects is enciphered.
 */
import { SECURITY } from '../session/security'

/** Kept enciphered while the vault is on. */
export const VAULT_KEYS = [
  'ly_emps_v1',
  'ly_cust_v2',
  'ly_supp_v1',
  'ly_rfq_v1',
  'ly_mat_v1',
  'ly_ctr_v1',
  'ly_prod_v1',
  'ly_fin_v1',
]
/** Changes that nobody has answered yet. They may hold any of these, so they are enciphered too. */
export const UNSENT_CHANGES = 'ly_unsent_changes'
/** What stands in forms that are being filled in. */
export const HALF_WRITTEN = 'ly_half_written'
const ENCIPHERED = [...VAULT_KEYS, UNSENT_CHANGES, HALF_WRITTEN]

export interface Cipher {
  encipher(text: string): string
  decipher(text: string): string | null
}

export type Kept = 'kept' | 'locked' | 'full'

let cipher: Cipher | undefined
const unlocks: (() => void)[] = []

/** The vault's key is there, or has gone. */
export function useCipher(next: Cipher | undefined) {
  cipher = next
  if (next) for (const unlocked of unlocks) unlocked()
}

/** Runs each time the vault has opened: what it held back can be read now. */
export function onUnlock(unlocked: () => void) {
  unlocks.push(unlocked)
}

export function hasCipher() {
  return cipher !== undefined
}

const SESSION = ['ly_token', 'ly_company', 'ly_user']

/**
 * The session as this page entered it. Another window of the browser may sign out or enter another company meanwhile;
 * what this page holds, stores and sends still belongs to its own session. A full device keeps it for this window
 * alone, so that it outlives a reload.
 */
const entered = new Map<string, string>()
for (const key of SESSION) {
  const text = ofWindow((storage) => storage.getItem(key))
  if (text) entered.set(key, text)
}

export const device = {
  /** The text under the key; null when there is none, or when the vault holds it and is locked. */
  get(key: string): string | null {
    const stored = entered.get(key) ?? raw(key)
    return isEnciphered(stored) ? (cipher?.decipher(stored) ?? null) : stored
  },

  /** Leaves what stands untouched when the vault is locked or the device is full, and says so. */
  set(key: string, text: string): Kept {
    const isSession = SESSION.includes(key)
    if (isSession) entered.set(key, text)
    if (this.isLocked(key)) return 'locked'
    if (SECURITY.vaultEnc && isProtected(key) && !isEnciphered(text)) text = cipher!.encipher(text)
    try {
      localStorage.setItem(key, text)
      if (isSession) ofWindow((storage) => storage.removeItem(key))
      return 'kept'
    } catch {
      if (isSession) ofWindow((storage) => storage.setItem(key, text))
      return 'full'
    }
  },

  remove(key: string) {
    this.release(key)
    entered.delete(key)
  },

  /** Removes it for every later page; this one goes on with what it holds of its session. */
  release(key: string) {
    ofWindow((storage) => storage.removeItem(key))
    try {
      localStorage.removeItem(key)
    } catch {
      // Nothing was stored then.
    }
  },

  /** The vault's key is missing: what stands there can't be read, and what would be written there is dropped. */
  isLocked(key: string) {
    return !cipher && isProtected(key) && (SECURITY.vaultEnc || isEnciphered(raw(key)))
  },

  /** The JSON value under the key; `missing` when there is none or it can't be read. */
  read<T>(key: string, missing: T): T {
    try {
      return (JSON.parse(this.get(key) ?? 'null') as T | null) ?? missing
    } catch {
      return missing
    }
  },

  write(key: string, value: unknown): Kept {
    return this.set(key, JSON.stringify(value))
  },
}

/** The key under which a company's own data lies; a device without a company has the plain key. */
export function companyKey(key: string) {
  const { id } = device.read<{ id?: number }>('ly_company', {})
  return id === undefined ? key : `${key}@${id}`
}

/** The key of what belongs to one person in a company: others who use the device have their own. */
export function personalKey(key: string) {
  const { id } = device.read<{ id?: number }>('ly_user', {})
  return id === undefined ? companyKey(key) : `${companyKey(key)}.${id}`
}

export function isProtected(key: string) {
  return ENCIPHERED.includes(key.split('@')[0]!) && !key.endsWith('.unreadable')
}

export function isEnciphered(text: string | null): text is string {
  return text?.startsWith('ENC1:') === true
}

/** The browser may refuse this storage too. */
function ofWindow<T>(work: (storage: Storage) => T) {
  try {
    return work(sessionStorage)
  } catch {
    return undefined
  }
}

/** A copy whose rows have the form of an earlier version. No page reads it any more. */
for (const key of keysOnDevice()) if (/^ly_cust_v1(@|$)/.test(key)) device.remove(key)

function keysOnDevice() {
  try {
    return Object.keys(localStorage)
  } catch {
    return []
  }
}

/** The text as it stands in the storage, enciphered or not. */
export function raw(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}
