/** The rules for passwords, and the change of one's own. */
import { SHORTEST_PASSWORD } from '../../../api/org/passwords'
import { today } from '../../kit/dates'
import { ask, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { apiPost, settled } from '../../shell/requests/rest'
import { SECURITY, saveSecurity } from '../../shell/session/security'
import { endSession, SESSION } from '../../shell/session/session'
import { state } from '../../shell/session/user'
import { vaultRekey } from '../../shell/storage/vault'
import { remember } from './offline-accounts'

/** How strong a password is, from 0 to 100. */
export function passwordScore(password = ''): number {
  // The points add up to exactly 100. "Abcdef12" gets 20 + 20 for its 8 characters, 15 for mixed
  // case and 15 for digits, 70 in all; the default empty password gets 0.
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

/**
 * An unset or zero pwdMin counts as 8, and a lower setting can't go beneath SHORTEST_PASSWORD.
 */
const leastLength = () => Math.max(SECURITY.pwdMin || 8, SHORTEST_PASSWORD)

/** What the device's rules find wrong with a password. */
export function passwordFaults(password: string): string[] {
  // Each row pairs a test for the fault with its text, so true means broken. Digits are asked for
  // only while pwdNum is on; a letter is always needed.
  const problems: [wrong: boolean, text: string][] = [
    [password.length < leastLength(), `长度至少 ${leastLength()} 位`],
    [SECURITY.pwdNum && !/\d/.test(password), '需包含数字'],
    [!/[a-z]/i.test(password), '需包含字母'],
  ]
  return problems.flatMap(([wrong, text]) => (wrong ? [text] : []))
}

/** 至少 8 位，需含字母和数字 */
export function passwordRule() {
  return `至少 ${leastLength()} 位，需含字母${SECURITY.pwdNum ? '和数字' : ''}`
}

/** Asks for the old password and the new one until they are accepted; false when the user gives up. */
export async function changeOwnPassword(question = '请输入原密码'): Promise<boolean> {
  if (!state.auth) {
    await say('请先登录')
    return false
  }
  const least = `请输入新密码（${passwordRule()}）`
  const again = '请再次输入新密码'
  const passwords = form({
    oldPwd: field.password(question, { required: question }),
    newPwd: field.password(least, {
      required: least,
      // The form wants false for "nothing wrong", hence the comparison in front: an empty list of
      // faults must not turn into a message with no reasons.
      check(chosen) {
        const problems = passwordFaults(chosen)
        return problems.length > 0 && `密码不符合策略：\n${problems.join('\n')}`
      },
    }),
    again: field.password(again, {
      required: again,
      // The draft is read when the check runs, so it compares with the new password as it then
      // stands. The written return type is needed because passwords is mentioned inside its own
      // initialiser.
      check: (typed): string | false => typed !== passwords.draft.newPwd && '两次输入不一致',
    }),
  })
  // The promise is settled only by closing the sheet. A refused change leaves the sheet open for
  // another try, and closing it then gives false; an accepted one sets changed first and closes
  // afterwards, which gives true.
  return new Promise((done) => {
    let changed = false
    passwords.sheet(
      '修改密码',
      '修改密码',
      async ({ oldPwd, newPwd }, box) => {
        changed = await sendChange(oldPwd, newPwd)
        if (changed) box.close()
      },
      { as: 'box', closed: () => done(changed) },
    )
  })
}

async function sendChange(oldPwd: string, newPwd: string) {
  const reply = await settled(apiPost('/auth/change-pwd', { oldPwd, newPwd }))
  if (!reply.ok) {
    await say(
      reply.offline ? '修改失败，请检查网络后重试' : `修改失败：${reply.msg || '原密码不正确或网络异常'}`,
    )
    return false
  }
  // These steps wait for the back end's consent, so a refused change leaves the vault and the hash
  // for offline sign-in on the old password. The vault needs both passwords, and this is the last
  // place that has them.
  const vault = await vaultRekey(oldPwd, newPwd)
  if (SESSION) await remember(SESSION, newPwd)
  SECURITY.lastPwdAt = today()
  saveSecurity()
  const former = '\n\n⚠ 数据保险箱仍由原来的密码加密，下次登录时请按提示输入原密码'
  await say(`密码已修改成功，下次请用新密码登录${vault === 'kept' ? '' : former}`)
  return true
}

/** For who signs in with an initial password: the way on leads through a password of one's own. */
export async function replaceInitialPassword() {
  // Giving up the form leads back to this question, not into the app. Only a successful change
  // leaves the loop early; declining the question ends the session.
  while (await ask('首次登录，请先把初始密码改为自己的密码\n（取消将退出登录）', '修改密码')) {
    if (await changeOwnPassword('请输入原密码（管理员给你的初始密码）')) return
  }
  await endSession()
}
