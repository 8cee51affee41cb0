/**
 * The device's storage, as every module reads and writes it. Two things happen on the way, from the first access
 * on: what belongs to a company is kept under that company's id, and what the data vault protects is enciphered.
 */
import { SEC } from './security'

/** Kept enciphered while the vault is on. */
export const VAULT_KEYS = [
  'ly_emps_v1',
  'ly_cust_v1',
  'ly_supp_v1',
  'ly_rfq_v1',
  'ly_mat_v1',
  'ly_ctr_v1',
  'ly_prod_v1',
  'ly_fin_v1',
]

export interface Cipher {
  encipher(text: string): string
  decipher(text: string): string | null
}

export type Kept = 'kept' | 'locked' | 'full'

let cipher: Cipher | undefined

/** The vault's key is there, or has gone. */
export function useCipher(next: Cipher | undefined) {
  cipher = next
}

export const device = {
  /** The text under the key; null when there is none, or when the vault holds it and is locked. */
  get(key: string): string | null {
    const stored = raw(key)
    if (!stored?.startsWith('ENC1:')) return stored
    return cipher?.decipher(stored) ?? null
  },

  /** Leaves what stands untouched when the vault is locked or the device is full, and says so. */
  set(key: string, text: string): Kept {
    if (SEC.vaultEnc && isProtected(key)) {
      if (!cipher) return 'locked'
      if (!text.startsWith('ENC1:')) text = cipher.encipher(text)
    }
    try {
      localStorage.setItem(key, text)
      return 'kept'
    } catch {
      return 'full'
    }
  },

  remove(key: string) {
    try {
      localStorage.removeItem(key)
    } catch {
      // Nothing was stored then.
    }
  },

  /** What stands under the key can't be read now, or what would be written there is dropped. */
  isLocked(key: string) {
    return (SEC.vaultEnc && isProtected(key) && !cipher) || (raw(key) !== null && this.get(key) === null)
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

function isProtected(key: string) {
  return VAULT_KEYS.includes(key.split('@')[0]!)
}

function raw(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}
