/** What can be done with a lead, from its card or its file, and where that leads. */
import { ask, askText, askWhich, say } from '../../kit/dialogs'
import { here } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { sellerGet, sellerPost } from './session'

type Next = () => unknown

/**
 * Nothing is sent until the three questions are over. Null for the way or an empty content ends it
 * without a request, and so without `next`; null for the plan counts as an empty plan, and the
 * visit is still recorded.
 */
export async function noteVisit(leadId: number, next?: Next) {
  const way = await askText('拜访方式（电话/上门/微信）', '电话')
  // Only null ends it here. A way that was cleared to '' goes on to the next question.
  if (way === null) return
  const content = await askText('沟通内容')
  if (!content) return
  const nextPlan = (await askText('下一步计划（可留空）')) ?? ''
  await saved(sellerPost('/agent/visit/add', { leadId, way, content, nextPlan }), {
    alert: true,
    next,
    done: '拜访已记录',
  })
}

/**
 * Uses the same request as an edit of the lead's details, but with empty `was` and `now`, as only
 * the stage is set.
 */
export async function closeDeal(id: number, next?: Next) {
  if (await ask('标记为已成交？成交后永久归属你，不可释放'))
    await saved(sellerPost('/agent/lead/update', { id, stage: 'deal', was: {}, now: {} }), {
      alert: true,
      next,
    })
}

export async function releaseLead(id: number, next?: Next) {
  if (await ask('释放到公海？其他服务商可领取'))
    await saved(sellerPost('/agent/lead/release', { id }), { alert: true, next })
}

export function claimLead(id: number, next?: Next) {
  return saved(sellerPost('/agent/lead/claim', { id }), {
    alert: true,
    next,
    // The second line appears only with a quota other than 0. With protectDays 15, quota 30 and
    // used 4 it reads 保护 15 天, then 本月额度已用 4/30.
    done: ({ protectDays, quota, used }) =>
      `✅ 领取成功，保护 ${protectDays} 天${quota ? `\n本月额度已用 ${used}/${quota}` : ''}`,
  })
}

export async function assignLead(id: number, next?: Next) {
  const reply = await here(sellerGet('/agent/staff/list'))
  if (!reply.ok && reply.offline) return say('网络错误')
  // Status 1 is what the staff page shows as 正常, so a disabled account isn't offered.
  const staff = (reply.data ?? []).filter(({ status }) => status === 1)
  if (!staff.length) return say('还没有员工，请先在「我的员工」里添加')
  const staffId = await askWhich('分配给哪个员工？', [
    ...staff.map(({ id, name }) => [id, name] as const),
    [0, '收回服务商私库'],
  ])
  // The test is for undefined because 0 is a real choice: it takes the lead back from the staff.
  // Any other number comes from `staff`, which is why the name is sure to be found below.
  if (staffId === undefined) return undefined
  return saved(sellerPost('/agent/lead/assign', { id, staffId }), {
    alert: true,
    next,
    done: staffId ? `已分配给 ${staff.find(({ id }) => id === staffId)!.name}` : '已收回服务商私库',
  })
}
