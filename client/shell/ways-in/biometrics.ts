/**
 * Unlocking with the device's own fingerprint or face check. The check stays on the device: it lets the person who
 * last worked here back into the session that the device still holds.
 */
import { fromBase64, toBase64 } from '../../kit/base64'
import { busy, toast } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { logAudit } from '../session/audit'
import { device } from '../storage/device'
import { hasBiometrics, type LastLogin } from '../platform/identity'
import { sessionToken, send } from '../requests/rest'
import { cloudEnter, enterAs } from '../session/session'
import { BRAND, state } from '../session/user'

const random = (length: number) => crypto.getRandomValues(new Uint8Array(length))

async function isAvailable() {
  if (location.protocol !== 'https:' && location.hostname !== 'localhost') return false
  try {
    return await PublicKeyCredential.isUserVerifyingPlatformAuthenticatorAvailable()
  } catch {
    return false
  }
}

export async function turnOnBiometrics() {
  if (!(await isAvailable()))
    return say('本设备不支持生物识别\n（需系统已录入指纹或人脸，且通过 HTTPS 访问）')
  try {
    const credential = await navigator.credentials.create({
      publicKey: {
        challenge: random(32),
        rp: { name: BRAND, id: location.hostname },
        user: { id: random(16), name: state.user || 'lanyu', displayName: state.user || BRAND },
        pubKeyCredParams: [
          { type: 'public-key', alg: -7 },
          { type: 'public-key', alg: -257 },
        ],
        authenticatorSelection: {
          authenticatorAttachment: 'platform',
          userVerification: 'required',
          residentKey: 'preferred',
        },
        timeout: 60_000,
        attestation: 'none',
      },
    })
    if (!credential) throw new Error('未完成注册')
    const id = new Uint8Array((credential as PublicKeyCredential).rawId)
    device.set('ly_bio_id', toBase64(id))
    device.set('ly_bio_on', '1')
  } catch (error) {
    return say(`开启失败：${(error as Error).message}`)
  }
  logAudit('生物识别', '开启指纹/人脸解锁')
  await say('✅ 已开启\n下次打开系统可用指纹或人脸快速解锁')
}

export function turnOffBiometrics() {
  device.remove('ly_bio_id')
  device.remove('ly_bio_on')
  logAudit('生物识别', '关闭指纹/人脸解锁')
  toast('已关闭生物识别解锁')
}

/** True when the device has recognised its user. */
async function recognise() {
  const stored = device.get('ly_bio_id')
  if (!stored) return false
  try {
    const id = fromBase64(stored)
    const assertion = await navigator.credentials.get({
      publicKey: {
        challenge: random(32),
        rpId: location.hostname,
        allowCredentials: [{ type: 'public-key', id }],
        userVerification: 'required',
        timeout: 60_000,
      },
    })
    return assertion !== null
  } catch {
    return false
  }
}

/** Shows the sign-in card's button where somebody can be let back in, and names them. */
export function showBiometricsButton() {
  const button = $('#bioBtn')
  if (!button || !hasBiometrics() || !device.get('ly_last_login')) return
  button.hidden = false
  button.addEventListener('click', unlock)
  const last = lastLogin()
  const account = $<HTMLInputElement>('#u')!
  if (last) account.value ||= last.ac?.u || last.name
}

function lastLogin() {
  const last = device.read<Partial<LastLogin>>('ly_last_login', {})
  return last.name ? (last as LastLogin) : undefined
}

async function unlock() {
  if (!device.get('ly_last_login')) return say('没有可恢复的登录身份，请用密码登录')
  const last = lastLogin()
  if (!last) return say('登录身份已失效，请用密码登录')
  let recognised = false
  await busy($('#bioBtn'), async () => (recognised = await recognise()), '验证中…')
  if (!recognised) return toast('❌ 生物识别未通过', false)
  const refusal = last.ac?.cloud ? await enterCloud(last) : enterHere(last)
  if (refusal) return say(refusal)
  logAudit('生物识别', '指纹/人脸解锁登录')
  toast('✅ 解锁成功')
}

/** Goes on in the stored session; while the back end can't be reached, with what the device knows. */
async function enterCloud(last: LastLogin) {
  if (!sessionToken()) return '登录凭证已失效，请用密码重新登录'
  const response = await send('GET', '/me').catch(() => undefined)
  // A back end in trouble says nothing about the session: as without a network, the device goes on by itself.
  if (response && !response.ok && response.status < 500) return '登录已过期，请用密码重新登录'
  const reply = await response?.json().catch(() => undefined)
  if (reply?.ok && reply.data?.user) cloudEnter({ token: sessionToken(), ...reply.data })
  else enterAs(last.name, last.role, last.ac!)
  return ''
}

/** Who signed in on this device alone must still be one who may, and works with the lists of the same company. */
function enterHere({ name, role, ac }: LastLogin) {
  const accounts = device.read<{ id: number; u: string; st: string; company: object }[]>('ly_acc_v1', [])
  const found = accounts.find(({ u, st }) => u === ac?.u && st === '启用')
  if (!found) return '该账号已停用或删除，无法登录'
  device.write('ly_company', found.company)
  device.write('ly_user', { id: found.id, name })
  enterAs(name, role, ac!)
  return ''
}
