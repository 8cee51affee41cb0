/** How well this device and the company's accounts are protected, in points of 100. */
import { sum } from '../../../api/money'
import { here } from '../../shell/routing/routing'
import { apiGet, sessionToken } from '../../shell/requests/rest'
import { SECURITY } from '../../shell/session/security'
import { lockMinutes } from '../../shell/ways-in/lockout'

interface Check {
  name: string
  points: number
  passed: boolean
  /** The card of the security centre where that is set. */
  setIn: string
  /** What the user reads when it is passed, and when it isn't. */
  good: string
  bad: string
}

/** Enabled administrators of the company; unknown until the back end has answered. */
let admins: number | undefined

export async function loadAdmins() {
  if (!sessionToken()) return undefined
  const reply = await here(apiGet('/account/counts'))
  if (reply.ok) admins = reply.data.admins
  return reply.data
}

export function securityScore() {
  const checks = securityChecks()
  const points = sum(checks, ({ passed, points }) => (passed ? points : 0))
  return { score: Math.min(100, points), checks }
}

function securityChecks(): Check[] {
  const { pwdMin, pwdNum, loginMax, sessMin, chatEnc, fileEnc, vaultEnc } = SECURITY
  return [
    {
      name: '密码策略',
      points: 20,
      passed: (pwdMin || 8) >= 8 && pwdNum,
      setIn: '密码策略',
      good: '已要求 8 位以上含数字',
      bad: '策略偏弱，建议 8 位以上含数字',
    },
    {
      name: '登录防爆破',
      points: 20,
      passed: loginMax > 0,
      setIn: '登录保护',
      good: `连续 ${loginMax} 次失败锁定 ${lockMinutes()} 分钟`,
      bad: '未开启失败锁定',
    },
    {
      name: '会话超时',
      points: 20,
      passed: sessMin > 0,
      setIn: '登录保护',
      good: `${sessMin} 分钟无操作自动退出`,
      bad: '未设置自动退出',
    },
    {
      name: '文件加密',
      points: 15,
      passed: chatEnc || fileEnc,
      setIn: '数据与文件加密',
      good: '聊天/文件已启用 AES-256 加密存储',
      bad: '文件以明文存储，建议开启',
    },
    {
      name: '数据保险箱',
      points: 15,
      passed: vaultEnc,
      setIn: '数据保险箱',
      good: '工资/客户/成本等已加密存储',
      bad: '业务数据为明文，建议开启保险箱',
    },
    {
      name: '管理员数量',
      points: 20,
      passed: admins !== undefined && admins >= 1 && admins <= 3,
      setIn: '安全管理入口',
      good: `${admins} 个启用中的管理员`,
      bad:
        admins === undefined
          ? '未能读取，请联网后重试'
          : `${admins} 个启用中的管理员${admins > 3 ? '（过多，建议 ≤3）' : ''}`,
    },
  ]
}
