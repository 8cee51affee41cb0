/** The rules for passwords, and the change of one's own. */
import { today } from '../kit/dates'
import { ask, askText, say } from '../kit/dialogs'
import { logAudit } from '../shell/audit'
import { apiPost, settled } from '../shell/rest'
import { SEC, secSave } from '../shell/security'
import { endSession, LY_CLOUD } from '../shell/session'
import { state } from '../shell/state'
import { vaultRekey } from '../shell/vault'
import { remember } from './offline-accounts'

/** How strong a password is, from 0 to 100. */
export function secPwdScore(password = ''): number {
  const points: [points: number, holds: boolean][] = [
    [20, password.length >= 6],
    [20, password.length >= 8],
    [10, password.length >= 12],
    [15, /[a-z]/.test(password) && /[A-Z]/.test(password)],
    [15, /\d/.test(password)],
    [20, /[^a-z\d]/i.test(password)],
  ]
  return points.reduce((sum, [more, holds]) => (holds ? sum + more : sum), 0)
}

const leastLength = () => SEC.pwdMin || 8

/** What the device's rules find wrong with a password. */
export function secPwdCheck(password: string): string[] {
  const problems: [wrong: boolean, text: string][] = [
    [password.length < leastLength(), `长度至少 ${leastLength()} 位`],
    [SEC.pwdNum && !/\d/.test(password), '需包含数字'],
    [!/[a-z]/i.test(password), '需包含字母'],
  ]
  return problems.flatMap(([wrong, text]) => (wrong ? [text] : []))
}

/** 至少 8 位，需含数字 */
export function pwdRule() {
  return `至少 ${leastLength()} 位${SEC.pwdNum ? '，需含数字' : ''}`
}

/** Asks for the old password and the new one; true once the back end has changed it. */
export async function changePwd(question = '请输入原密码'): Promise<boolean> {
  const refused = async (text: string) => {
    await say(text)
    return false
  }
  if (!state.auth) return refused('请先登录')
  const oldPwd = await askText(question, '', { password: true })
  if (oldPwd === null) return false
  const newPwd = await askText(`请输入新密码（${pwdRule()}）`, '', { password: true })
  if (newPwd === null) return false
  const problems = secPwdCheck(newPwd)
  if (problems.length) return refused(`密码不符合策略：\n${problems.join('\n')}`)
  if ((await askText('请再次输入新密码', '', { password: true })) !== newPwd) return refused('两次输入不一致')

  const reply = await settled(apiPost('/auth/change-pwd', { oldPwd, newPwd }))
  if (!reply.ok) {
    return refused(
      reply.offline ? '修改失败，请检查网络后重试' : `修改失败：${reply.msg || '原密码不正确或网络异常'}`,
    )
  }
  const vault = await vaultRekey(oldPwd, newPwd)
  if (LY_CLOUD) await remember(LY_CLOUD, newPwd)
  SEC.lastPwdAt = today()
  secSave()
  logAudit('修改密码', `账号 ${state.auth.u}`)
  const former = '\n\n⚠ 数据保险箱仍由原来的密码加密，下次登录时请按提示输入原密码'
  await say(`密码已修改成功，下次请用新密码登录${vault === 'kept' ? '' : former}`)
  return true
}

/** For who signs in with an initial password: the way on leads through a password of one's own. */
export async function replaceInitialPwd() {
  while (await ask('首次登录，请先把初始密码改为自己的密码\n（取消将退出登录）', '修改密码')) {
    if (await changePwd('请输入原密码（管理员给你的初始密码）')) return
  }
  await endSession()
}
