/** The data vault as the security centre offers it: on, off, and what it holds. */
import { ask, askText, say } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { logAudit } from '../../shell/session/audit'
import { companyKey, hasCipher, isEnciphered, personalKey, raw, VAULT_KEYS } from '../../shell/storage/device'
import { canEncrypt } from '../../shell/session/security'
import { askUnlock } from '../../shell/storage/unlock'
import { protectedKeys, vaultOn, vaultTurnOff, vaultTurnOn } from '../../shell/storage/vault'

/** Turns the vault on with the sign-in password, or off. False when it was refused, which is told. */
async function vaultToggle(on: boolean, password = ''): Promise<boolean> {
  if (!on) {
    if (vaultTurnOff() !== 'kept') return refused('设备存储空间不足，保险箱仍为开启状态')
    logAudit('数据保险箱', '已关闭，数据恢复明文')
    return true
  }
  if (!canEncrypt()) return refused('当前环境不支持加密')
  if (!password) return refused('请输入当前登录密码，用于生成数据密钥')
  const answer = await vaultTurnOn(password)
  if (answer === 'full') return refused('设备存储空间不足，加密后的数据放不下\n保险箱未开启，数据没有改动')
  if (answer !== 'kept') return refused('密钥派生失败')
  logAudit('数据保险箱', `已开启，加密 ${protectedKeys().length} 类敏感数据`)
  return true
}

async function refused(text: string) {
  await say(text)
  return false
}

/** The button of the security centre, which draws itself again afterwards. */
export async function turnVault() {
  if (vaultOn()) {
    const question = '关闭后敏感数据将恢复为明文存储（导出本地数据可直接查看），确定关闭？'
    if (!(await ask(question))) return
    if (!hasCipher() && !(await askUnlock('🔒 保险箱未解锁\n关闭前请输入密码，数据才能恢复为明文'))) return
    if (await vaultToggle(false)) toast('保险箱已关闭')
    return
  }
  if (!canEncrypt()) return say('当前环境不支持加密')
  // Shown while it is typed: a slip here would lock the data under a password that nobody knows.
  const password = await askText('请输入当前登录密码（用于生成数据密钥，务必牢记）', '', { secret: true })
  if (password === null) return
  if (!password) return say('密码不能为空')
  if (!(await vaultToggle(true, password))) return
  await say(
    '✅ 保险箱已开启\n工资、客户、供应商、物料单价、合同、工单数据已加密存储\n\n' +
      '⚠ 请牢记密码，忘记密码将无法解密这些数据',
  )
}

/** How the current company's protected entries stand in the device's storage. */
export async function vaultInspect() {
  const lines = VAULT_KEYS.map((key) => {
    // What only this user may see is kept under a key of their own.
    const text = raw(personalKey(key)) ?? raw(companyKey(key)) ?? ''
    const [icon, state] = isEnciphered(text) ? ['🔒', '已加密'] : text ? ['📄', '明文'] : ['▫️', '本机无数据']
    return `${icon} ${key}\u3000${state}\u3000${(text.length / 1024).toFixed(1)}KB`
  })
  const report = `本地存储状态\n\n${lines.join('\n')}\n\n密钥状态：${hasCipher() ? '已解锁（内存中）' : '未解锁'}`
  if (!vaultOn() || hasCipher()) return say(report)
  if (await ask(report, '输入密码解锁')) await askUnlock('🔒 输入密码解锁数据保险箱')
}
