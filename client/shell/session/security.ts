/** The device's security settings. They hold for everyone who uses the device. */

export const SECURITY = {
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
function load() {
  try {
    Object.assign(SECURITY, JSON.parse(localStorage.getItem('ly_sec_v1') ?? '{}'))
  } catch {
    // The defaults serve.
  }
}
load()
// Another page of this browser changed them: the vault is on for all pages, or for none.
addEventListener('storage', ({ key }) => key === 'ly_sec_v1' && load())

/** False when the device has no room: the settings then hold until the page is left. */
export function saveSecurity() {
  try {
    localStorage.setItem('ly_sec_v1', JSON.stringify(SECURITY))
    return true
  } catch {
    return false
  }
}

export function canEncrypt() {
  return typeof crypto?.subtle?.deriveBits === 'function'
}
