/** The sign-in card: password sign-in, the choice among several companies, and a waiting invitation. */
import type { DataOf, Reply } from '../../../api/contract'
import { plainPhone } from '../../../api/phones'
import type { ChoiceNeeded, Invite, Login, Session } from '../../../api/shell/session'
import { html, busy, button, toast } from '../../kit/page'
import { ask, askText, type Layer, layer, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { thisDevice } from '../platform/identity'
import { localAccounts } from './local-accounts'
import { lockMinutes, lockLeft, countFailedSignIn } from './lockout'
import { apiPost, send, settled } from '../requests/rest'
import { SECURITY } from '../session/security'
import { cloudEnter, enterAs, oneAtATime } from '../session/session'
import { roleName } from '../session/user'

type LoginReply = Reply<DataOf<'POST /auth/login'>, { needJoin: true; invite: Invite }>

export async function loginByAccount() {
  const account = plainPhone($<HTMLInputElement>('#u')!.value)
  const password = $<HTMLInputElement>('#p')!.value
  if (!account) return toast('请输入登录账号或手机号', false)
  if (!password) return toast('请输入密码', false)
  const left = lockLeft()
  if (left > 0) return toast(`❌ 登录失败次数过多，请 ${Math.ceil(left / 60)} 分钟后再试`, false)

  await busy($('#loginBtn'), () => signIn(account, password), '⏳ 登录中…')
}

async function signIn(account: string, password: string) {
  const answer = await postLogin({ loginType: 'password', account, password, ...thisDevice() })
  if (!answer) return signInHere(account, password)
  const { status, reply } = answer
  if (status === 429) return toast(`❌ ${reply?.msg || '请求过于频繁，请稍后再试'}`, false)
  if (status >= 500) return toast(`❌ ${reply?.msg || '服务器出错，请稍后重试'}`, false)
  if (reply?.needJoin && reply.invite)
    return showJoinInvite(reply.invite, { own: reply.data, password, account })
  if (!reply?.ok) {
    toast(`❌ ${reply?.msg || '账号或密码错误'}`, false)
    return (await localAccounts())?.refused(account, password)
  }
  if ('needSelect' in reply.data) return pickCompany(reply.data, password)
  toast('✅ 登录成功')
  await enter(reply.data, password)
}

/** The status and the envelope; nothing when no answer came within 8 seconds. */
async function postLogin(body: Login): Promise<{ status: number; reply?: LoginReply } | undefined> {
  try {
    const response = await send('POST', '/auth/login', body, {
      auth: false,
      signal: AbortSignal.timeout(8000),
    })
    return { status: response.status, reply: await response.json().catch(() => undefined) }
  } catch {
    return undefined
  }
}

/** Opens the data vault with the password that was just accepted, then starts the session. */
async function enter(session: Session, password: string) {
  await unlockVault(password, '\n如需恢复，请用开启保险箱时的密码登录', '（工资/客户/成本）')
  cloudEnter(session)
  if (password) await (await localAccounts())?.remember(session, password)
}

async function unlockVault(password: string, advice = '', which = '') {
  if (!SECURITY.vaultEnc) return
  const { vaultUnlock } = await import('../storage/vault')
  if ((await vaultUnlock(password)) !== 'bad') return
  const { askFormer } = await import('../storage/unlock')
  await askFormer(password, `⚠ 当前密码与已加密的数据不匹配\n敏感数据${which}将无法显示${advice}`)
}

async function signInHere(login: string, password: string) {
  const found = await (await localAccounts())?.findHere(login, password)
  if (found) {
    await unlockVault(password)
    toast('✅ 登录成功')
    return enterAs(found.name, found.role, found.account)
  }
  if (countFailedSignIn()) return toast(`❌ 登录失败次数过多，账号已锁定 ${lockMinutes()} 分钟`, false)
  const hint = SECURITY.loginMax > 0 ? `（连续失败 ${SECURITY.loginMax} 次将锁定 ${lockMinutes()} 分钟）` : ''
  toast(`❌ 账号或密码错误${hint}`, false)
}

/** The choice among the user's companies. Only a password sign-in has a password for the vault. */
export async function pickCompany({ ticket, companies }: ChoiceNeeded, password = '') {
  // The card itself draws no rows, so they stay out of the page's first load.
  const { row, rows } = await import('../../kit/records')
  layer(
    (sheet) =>
      html`<h2>选择进入的企业</h2>
        <p class="note">你的账号关联了 ${companies.length} 家企业</p>
        ${rows(
          companies.map(({ id, name, shortName, role, isDefault }) =>
            row({
              icon: [...(shortName || name || '企')][0],
              title: name,
              text: roleName(role) + (isDefault ? ' · 上次进入' : ''),
              open: () => oneAtATime(() => pickCompanyGo(ticket, id, password, sheet)),
            }),
          ),
        )}
        ${button('取消', sheet.close)}`,
    { id: 'pickOv' },
  )
}

async function pickCompanyGo(ticket: string, companyId: number, password = '', sheet?: Layer) {
  const reply = await settled(apiPost('/auth/pick', { ticket, companyId, ...thisDevice() }, false))
  if (!reply.ok) return say(reply.msg || '进入失败')
  sheet?.close()
  await enter(reply.data, password)
}

interface Invited {
  /** What the person may enter without joining. */
  own?: Session | ChoiceNeeded
  /** What the person signed in with: a password that opens the vault, or a phone that is still to be proven. */
  password?: string
  account?: string
}

/** Asks whether the user joins a company that has invited them; who declines enters their own, if they have one. */
export async function showJoinInvite(invite: Invite, { own, password = '', account = '' }: Invited) {
  const dept = invite.dept ? `（${invite.dept}）` : ''
  const name = invite.name ? `，姓名：${invite.name}` : ''
  const question = invite.id
    ? `🏢 ${invite.company}${dept}\n\n邀请你加入公司${name}\n\n是否同意加入？`
    : '📨 有企业邀请你加入\n\n用短信验证码确认手机号后即可查看，现在确认吗？'
  if (!(await ask(question, invite.id ? '同意' : undefined))) {
    if (own && 'needSelect' in own) return pickCompany(own, password)
    return own && enter(own, password)
  }
  if (!invite.id) return (await import('./phone-sign-in')).showPhoneLogin(account)
  const chosen = invite.known ? undefined : await askNewPassword()
  if (chosen === '') return
  const reply = await settled(apiPost('/invite/accept', { inviteId: invite.id, password: chosen }, false))
  if (!reply.ok) return say(reply.msg || '加入失败')
  await say(`✅ 已加入 ${reply.data.company.name}\n账号：${reply.data.user.phone}`)
  await enter(reply.data, chosen ?? password)
}

/** Asks until the password is long enough; empty when the user gives up. */
async function askNewPassword() {
  for (;;) {
    const chosen = (await askText('设置登录密码（至少 6 位）', '', { password: true })) ?? ''
    if (!chosen || chosen.length >= 6) return chosen
    await say('密码至少 6 位')
  }
}
