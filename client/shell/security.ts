/** The device's security settings. They hold for everyone who uses the device. */

export const SEC = {
  loginMax: 5,
  lockMin: 10,
  sessMin: 30,
  pwdMin: 8,
  pwdNum: true,
  forcePwdDays: 90,
  chatEnc: false,
  fileEnc: false,
  vaultEnc: false,
  lastPwdAt: '',
}

// Read without the device store: that store needs to know whether the vault is on.
try {
  Object.assign(SEC, JSON.parse(localStorage.getItem('ly_sec_v1') ?? '{}'))
} catch {
  // The defaults serve.
}

export function secSave() {
  try {
    localStorage.setItem('ly_sec_v1', JSON.stringify(SEC))
  } catch {
    // The settings hold until the page is left.
  }
}

export function secCryptoOK() {
  return typeof crypto?.subtle?.deriveBits === 'function'
}
