/** What the user meets when the data vault is locked: a word about it, and the way to open it. */
import { askText, say } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { redraw } from '../routing/routing'

const OFFERS = {
  read: '🔒 客户、供应商、合同、工单等数据在数据保险箱中\n输入密码解锁后才能查看和保存',
  save: '🔒 数据保险箱未解锁，刚才的内容还没有保存\n输入密码解锁后会自动保存',
}
const offered = new Set<keyof typeof OFFERS>()

/** Offers to open the vault, once for what can't be read and once for what can't be saved. */
export async function offerUnlock(to: keyof typeof OFFERS) {
  if (offered.has(to))
    return to === 'save' && toast('数据保险箱未解锁，暂未保存；可在「安全中心」解锁', false)
  offered.add(to)
  if (await askUnlock(OFFERS[to])) await redraw()
}

/** Asks for the password until it fits or the user gives up. The lists that the vault held back load at once. */
export async function askUnlock(text: string): Promise<boolean> {
  for (let wrong = ''; ; wrong = '密码不正确，请输入开启保险箱时的密码\n\n') {
    const password = await askText(wrong + text, '', { password: true })
    if (password === null) return false
    const { vaultUnlock } = await import('./vault')
    const answer = await vaultUnlock(password)
    if (answer === 'ok') {
      toast('🔓 数据保险箱已解锁')
      return true
    }
    if (answer === false && password) {
      await say('当前环境不支持加密，无法解锁（需 HTTPS 访问）')
      return false
    }
  }
}

/**
 * After a sign-in whose password isn't the vault's. Where it was reset, the former one is asked for, and the data
 * pass to the new one; who doesn't know it works on without them.
 */
export async function askFormer(password: string, text: string) {
  offered.add('read')
  for (let wrong = ''; ; wrong = '这不是原来的密码，请再试一次\n\n') {
    const former = await askText(
      `${wrong}${text}\n\n如果重置过密码，请输入原来的密码，数据将改用新密码加密`,
      '',
      { password: true },
    )
    if (!former) return
    const { vaultRekey } = await import('./vault')
    const answer = await vaultRekey(former, password)
    if (answer === 'kept') return toast('🔓 数据保险箱已改用新密码')
    if (answer !== 'bad') return say('设备存储空间不足，数据仍由原来的密码加密')
  }
}
