/** What can be done with a lead, from its card or its file. `next` runs after success. */
import { ask, askText, say } from '../../kit/dialogs'
import { here } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { sellerGet, sellerPost } from './session'

type Next = () => unknown
const saying = { alert: true }

export async function noteVisit(leadId: number, next: Next) {
  const way = await askText('拜访方式（电话/上门/微信）', '电话')
  if (way === null) return
  const content = await askText('沟通内容')
  if (!content) return
  const nextPlan = (await askText('下一步计划（可留空）')) ?? ''
  await saved(sellerPost('/agent/visit/add', { leadId, way, content, nextPlan }), {
    ...saying,
    next,
    done: '拜访已记录',
  })
}

export async function closeDeal(id: number, next: Next) {
  if (await ask('标记为已成交？成交后永久归属你，不可释放'))
    await saved(sellerPost('/agent/lead/update', { id, stage: 'deal', was: {}, now: {} }), {
      ...saying,
      next,
    })
}

export async function releaseLead(id: number, next: Next) {
  if (await ask('释放到公海？其他服务商可领取'))
    await saved(sellerPost('/agent/lead/release', { id }), { ...saying, next })
}

export function claimLead(id: number, next: Next) {
  return saved(sellerPost('/agent/lead/claim', { id }), {
    ...saying,
    next,
    done: ({ protectDays, quota, used }) =>
      `✅ 领取成功，保护 ${protectDays} 天${quota ? `\n本月额度已用 ${used}/${quota}` : ''}`,
  })
}

export async function assignLead(id: number, next: Next) {
  const reply = await here(sellerGet('/agent/staff/list'))
  if (!reply.ok && reply.offline) return say('网络错误')
  const staff = (reply.data ?? []).filter(({ status }) => status === 1)
  if (!staff.length) return say('还没有员工，请先在「我的员工」里添加')
  const lines = staff.map(({ name }, at) => `${at + 1}. ${name}`).join('\n')
  const entry = await askText(`分配给哪个员工？（输入序号）\n0 = 收回服务商私库\n\n${lines}`, '1')
  const number = Number.parseInt(entry ?? '', 10)
  if (Number.isNaN(number)) return undefined
  const chosen = staff[number - 1]
  if (number !== 0 && !chosen) return say('序号无效')
  return saved(sellerPost('/agent/lead/assign', { id, staffId: chosen?.id ?? 0 }), {
    ...saying,
    next,
    done: chosen ? `已分配给 ${chosen.name}` : '已收回服务商私库',
  })
}
