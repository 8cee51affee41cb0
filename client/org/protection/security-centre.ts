/** The security centre: how well this device is protected, and every setting that protects it. */
import { SHORTEST_PASSWORD } from '../../../api/org/passwords'
import { RUNS_COMPANY } from '../../../api/rights'
import { live } from 'lit-html/directives/live.js'
import {
  html,
  actions,
  button,
  type Act,
  callout,
  card,
  panel,
  note,
  sideBySide,
  spread,
  stack,
  type View,
  toast,
} from '../../kit/page'
import { $ } from '../../kit/dom'
import { kpi, kpis, progress, tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { logAudit } from '../../shell/session/audit'
import { turnOnBiometrics, turnOffBiometrics } from '../../shell/ways-in/biometrics'
import { hasBiometrics } from '../../shell/platform/identity'
import { may } from '../../shell/session/user'
import { drawPage, show, to } from '../../shell/routing/routing'
import { SECURITY, canEncrypt, saveSecurity } from '../../shell/session/security'
import { saveBackup, chooseBackup } from './backup'
import { loadAdmins, securityScore } from './security-score'
import { ask, askText, say } from '../../kit/dialogs'
import { companyKey, hasCipher, isEnciphered, personalKey, raw, VAULT_KEYS } from '../../shell/storage/device'
import { askUnlock } from '../../shell/storage/unlock'
import { protectedKeys, vaultOn, vaultTurnOff, vaultTurnOn } from '../../shell/storage/vault'

/**
 * The two forms are made once per visit, outside the drawing function, so a redraw uses the same
 * forms again instead of starting new ones from the saved values. The other cards are built afresh
 * at each drawing and so show the current settings.
 */
export async function vSecurity() {
  const loginCard = loginRules()
  const passwordCard = passwordRules()
  drawPage(() => [
    { back: ['返回', () => show('vMine')], title: '🛡 安全中心', sub: '账号 · 数据 · 文件 · 系统防护' },
    scorePanel(),
    loginCard(),
    passwordCard(),
    encryptionCard(),
    vaultCard(),
    biometricsCard(),
    backupCard(),
    card('安全管理入口', entries(), undefined, '安全管理入口'),
  ])
  await loadAdmins()
}

function scorePanel() {
  const { score, checks } = securityScore()
  // The limits belong to the better band: 80 is green, 79 and 60 are amber, 59 is red.
  const [colour, mark, verdict] =
    score >= 80
      ? (['green', 'ok', '防护良好'] as const)
      : score >= 60
        ? (['amber', 'wn', '有提升空间'] as const)
        : (['red', 'dn', '风险较高，建议逐项加固'] as const)
  return [
    panel(
      stack(kpis(kpi('系统安全评分', score, '/100', '', mark)), progress(score, 100, colour), note(verdict)),
    ),
    card(
      '安全检查',
      rows(
        checks.map(({ name, passed, good, bad, setIn }) =>
          passed
            ? row({ icon: '✅', title: name, text: good })
            : row({ icon: '⚠️', title: name, text: bad, open: () => reveal(setIn) }),
        ),
      ),
    ),
  ]
}

/**
 * Scrolls to the card whose `data-record` is the title, so a check's `setIn` must match a card's
 * title to the letter. Without a match nothing happens.
 */
const reveal = (title: string) =>
  $(`#content [data-record="${title}"]`)?.scrollIntoView({ block: 'center', behavior: 'smooth' })

/** An empty field is a 0, which switches the rule off. */
function loginRules() {
  const { loginMax, lockMin, sessMin } = SECURITY
  const rules = form({
    loginMax: field.number('失败锁定次数', { value: loginMax }),
    lockMin: field.number('锁定时长(分)', { value: lockMin }),
    sessMin: field.number('超时退出(分)', { value: sessMin }),
  })
  // The defaults fill in for fields left undefined, so clearing the timeout stores 0 and the log
  // reads 0 minutes.
  const save = () =>
    rules.submit(({ loginMax = 0, lockMin = 0, sessMin = 0 }) => {
      // Changes the shared object in place, so whoever holds `SECURITY` sees the new rules at
      // once, and its other settings stay untouched.
      Object.assign(SECURITY, { loginMax, lockMin, sessMin })
      keep('登录保护设置已保存')
      logAudit('安全设置', `登录保护：失败 ${loginMax} 次锁 ${lockMin} 分钟，超时 ${sessMin} 分钟`)
    })
  // Only this inner function runs at each drawing; `rules` and `save` stay the same for the whole
  // visit.
  return () =>
    part(
      '登录保护',
      sideBySide(rules.fields()),
      note('连续登录失败达到次数后锁定账号；无操作超过设定分钟自动退出登录。填 0 表示关闭该项。'),
      button('保存登录保护设置', save),
    )
}

/**
 * A `pwdMin` of 0 or none is shown as the shortest length allowed, which is also the field's lower
 * limit. The field is required, so `save` has no default for it, whereas an empty number of days
 * becomes 0.
 */
function passwordRules() {
  const { pwdMin, forcePwdDays } = SECURITY
  const rules = form({
    pwdMin: field.number('最小长度', {
      value: pwdMin || SHORTEST_PASSWORD,
      min: SHORTEST_PASSWORD,
      whole: true,
      required: true,
    }),
    forcePwdDays: field.number('强制改密(天)', { value: forcePwdDays }),
  })
  const save = () =>
    rules.submit(({ pwdMin, forcePwdDays = 0 }) => {
      Object.assign(SECURITY, { pwdMin, forcePwdDays })
      keep('密码策略已保存')
      logAudit('安全设置', `密码策略：最小 ${pwdMin} 位，${forcePwdDays} 天强制改密`)
    })
  // The switch in this card saves itself as soon as it is flipped; the button saves the two
  // numbers only.
  return () =>
    part(
      '密码策略',
      sideBySide(rules.fields()),
      settingSwitch('pwdNum', '必须包含数字', '新密码须含 0-9 数字'),
      button('保存密码策略', save),
    )
}

/**
 * `storeFiles` reads `fileEnc` when an upload starts, so the switch decides about later uploads
 * and leaves files already stored as they are.
 */
function encryptionCard() {
  return part(
    '数据与文件加密',
    settingSwitch('chatEnc', '聊天文件加密', '聊天中的图片/视频/文件加密后存本地'),
    settingSwitch('fileEnc', '我的文件加密', '上传到「我的文件」的文件加密存储'),
    canEncrypt()
      ? callout('🔒 加密算法：AES-256-GCM · PBKDF2 派生密钥 · 密钥仅存本机，不上传服务器', 'green')
      : callout('⚠️ 当前环境不支持 Web Crypto，加密功能不可用（需 HTTPS 访问）', 'red'),
  )
}

function vaultCard() {
  // Read at each drawing, so that the tag and the button's wording change together.
  const on = SECURITY.vaultEnc
  return part(
    '数据保险箱',
    isOn('敏感数据加密存储', on),
    note(html`工资 · 客户 · 供应商 · 物料单价 · 合同 · 工单<br />加密后导出本地数据也看不到明文`),
    actions(
      button(on ? '🔓 关闭保险箱' : '🔐 开启保险箱', turnVault),
      button('🔍 查看存储状态', vaultInspect),
    ),
    note(
      '加密算法 ChaCha20 · 密钥由登录密码派生（PBKDF2 15万次）· 密钥只存在内存，不写磁盘。关闭后恢复明文。',
    ),
  )
}

function biometricsCard() {
  const on = hasBiometrics()
  // Opening is offered in both states, closing only while it is on.
  return part(
    '生物识别解锁',
    isOn('指纹 / 人脸解锁', on),
    note('开启后，打开系统可用手机指纹或人脸直接解锁，无需每次输密码'),
    actions(button('👆 开启生物识别', turnOnBiometrics), on && button('关闭', turnOffBiometrics)),
    note('调用手机系统级指纹/人脸（WebAuthn 平台认证器），生物特征不会上传，仅在本机验证。'),
  )
}

function backupCard() {
  return part(
    '数据备份',
    note('导出全部业务数据（本地存储），使用口令加密为 .lybak 文件，可离线保存或换机恢复。'),
    actions(button('🔐 导出加密备份', saveBackup), button('📥 导入备份', chooseBackup)),
  )
}

/**
 * The rows for administrators are spread from an empty array for everybody else, so they drop out
 * without leaving a gap.
 */
function entries() {
  const entry = (icon: string, title: string, open: Act, end = '') => row({ icon, title, open, end })
  const isAdmin = may(RUNS_COMPANY)
  return rows([
    ...(isAdmin ? [entry('👥', '账号与管理员管理', to('vAccount'))] : []),
    entry('📜', '操作日志审计', () => show('vAuditLog')),
    ...(isAdmin ? [entry('🧠', 'AI 学习中心', to('vAiLearn'))] : []),
    entry('🛡', '角色与权限', () => show('vPerm'), '主管理员可分配'),
    entry('🔐', '角色权限矩阵', () => show('vPermMatrix')),
  ])
}

/** A card of several pieces, one below the other. */
const part = (title: string, ...pieces: View[]) => card(title, stack(...pieces), undefined, title)

/**
 * Only shows a state. The vault and the biometrics need questions answered before they change, so
 * they have buttons where the plain settings have a `settingSwitch`.
 */
const isOn = (text: string, on: boolean) =>
  html`<div class="guard-state">
    ${spread(html`<b>${text}</b>`, tag(on ? '已开启' : '未开启', on ? 'green' : 'gray'))}
  </div>`

/**
 * The key serves as the setting's name, the input's id and the label's target, so a page can hold
 * only one switch for each key.
 */
function settingSwitch(key: 'pwdNum' | 'chatEnc' | 'fileEnc', text: string, explanation: string) {
  function change() {
    // Flips the setting rather than reading the checkbox. This has to come before `keep` and the
    // log, which both use the new value.
    SECURITY[key] = !SECURITY[key]
    // Called without a message, so a successful save stays silent and only a failed one is told.
    keep()
    logAudit('安全设置', `切换 ${key} 为 ${SECURITY[key] ? '开启' : '关闭'}`)
  }
  // `live` compares with the checkbox as it stands on the page. A click changes that behind the
  // template's back, and a plain binding, which compares with the value last drawn, could then
  // skip a needed correction.
  return html`<div class="field switch">
    <label for=${key}>${text}</label>
    <input
      id=${key}
      type="checkbox"
      role="switch"
      class="switch"
      .checked=${live(SECURITY[key])}
      @change=${change}
    />
    <p class="note">${explanation}</p>
  </div>`
}

/**
 * Callers change `SECURITY` first. When saving fails the change isn't taken back: it holds in
 * memory until the page is left, as the message says.
 */
function keep(done = '') {
  if (!saveSecurity()) toast('设备存储空间不足，设置只在离开页面前有效', false)
  else if (done) toast(done)
}

/** Turns the vault on with the sign-in password, or off. False when it was refused, which is told. */
async function vaultToggle(on: boolean, password = ''): Promise<boolean> {
  if (!on) {
    // Whatever answer isn't `kept` is told as a lack of space, and the function ends before the
    // log, so only a real change is recorded.
    if (vaultTurnOff() !== 'kept') return refused('设备存储空间不足，保险箱仍为开启状态')
    logAudit('数据保险箱', '已关闭，数据恢复明文')
    return true
  }
  if (!canEncrypt()) return refused('当前环境不支持加密')
  if (!password) return refused('请输入当前登录密码，用于生成数据密钥')
  const answer = await vaultTurnOn(password)
  // A lack of space has its own message, so it must be caught before the next line, which puts all
  // other failures down to the key.
  if (answer === 'full') return refused('设备存储空间不足，加密后的数据放不下\n保险箱未开启，数据没有改动')
  if (answer !== 'kept') return refused('密钥派生失败')
  // The entries are counted once the vault is on, so the log gives the number protected from then
  // on.
  logAudit('数据保险箱', `已开启，加密 ${protectedKeys().length} 类敏感数据`)
  return true
}

/**
 * Answers false once the message has been shown, so a caller can tell the user and give up in one
 * `return`.
 */
async function refused(text: string) {
  await say(text)
  return false
}

/**
 * Asks everything needed before `vaultToggle` changes anything; giving up at a question leaves the
 * vault as it was.
 */
async function turnVault() {
  if (vaultOn()) {
    const question = '关闭后敏感数据将恢复为明文存储（导出本地数据可直接查看），确定关闭？'
    if (!(await ask(question))) return
    // Without the cipher in memory the entries can't be turned back into plain text, so a locked
    // vault must be unlocked first. An unlocked one skips the question.
    if (!hasCipher() && !(await askUnlock('🔒 保险箱未解锁\n关闭前请输入密码，数据才能恢复为明文'))) return
    if (await vaultToggle(false)) toast('保险箱已关闭')
    return
  }
  // `vaultToggle` checks this too, but here it spares the user from typing a password in vain.
  if (!canEncrypt()) return say('当前环境不支持加密')
  // Shown while it is typed: a slip here would lock the data under a password that nobody knows.
  const password = await askText('请输入当前登录密码（用于生成数据密钥，务必牢记）', '', { secret: true })
  // Null means the question was cancelled, which needs no message; an empty answer is told on the
  // next line.
  if (password === null) return
  if (!password) return say('密码不能为空')
  // The reason for a refusal has already been shown by `vaultToggle`, so nothing more is said.
  if (!(await vaultToggle(true, password))) return
  await say(
    '✅ 保险箱已开启\n工资、客户、供应商、物料单价、合同、工单数据已加密存储\n\n' +
      '⚠ 请牢记密码，忘记密码将无法解密这些数据',
  )
}

/** How the current company's protected entries stand in the device's storage. */
async function vaultInspect() {
  // Looks at the raw text without deciphering it, so the report works on a locked vault too. The
  // `??` passes over missing entries only: an empty personal one still hides the company's.
  const lines = VAULT_KEYS.map((key) => {
    // What only this user may see is kept under a key of their own.
    const text = raw(personalKey(key)) ?? raw(companyKey(key)) ?? ''
    const [icon, state] = isEnciphered(text) ? ['🔒', '已加密'] : text ? ['📄', '明文'] : ['▫️', '本机无数据']
    // The size counts characters of the stored text, not bytes: 1536 of them are shown as 1.5KB.
    return `${icon} ${key}\u3000${state}\u3000${(text.length / 1024).toFixed(1)}KB`
  })
  const report = `本地存储状态\n\n${lines.join('\n')}\n\n密钥状态：${hasCipher() ? '已解锁（内存中）' : '未解锁'}`
  // Unlocking is offered only when the vault is on and still locked; otherwise the report is all
  // there is to show.
  if (!vaultOn() || hasCipher()) return say(report)
  if (await ask(report, '输入密码解锁')) await askUnlock('🔒 输入密码解锁数据保险箱')
}
