/** Who reviews a contract: an optional legal review, then up to three levels of leaders. */
import { field, form } from '../../../kit/form'
import { notes } from '../../../kit/page'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'

/**
 * Loads the stored flow together with the members, and fills one form from both. Saving posts the
 * form back to the path the flow came from, built by `edit` into the shape that was loaded, so a
 * field added to the flow has to be handled in both places.
 */
export async function vCtrFlowSet() {
  const [{ flow, members }] = await ready([], apiGet('/ctrreview/flow'))
  const people = members.map(({ id, name, dept }) => [id, dept ? `${name}（${dept}）` : name] as const)
  // The stored id is looked up among the members. An id that belongs to none of them, 0 for
  // example, leaves the choice on its empty entry.
  const approver = (label: string, id?: number, when?: () => boolean) =>
    field.select(label, people, {
      value: members.find((each) => each.id === id)?.id,
      none: '— 未指定 —',
      when,
    })
  // Levels count from 1 and `leader_users` from 0, so level 2 reads entry 1. The condition reads
  // `settings`, which is declared further down, so it must not run until the form has been built.
  // With 2 levels chosen, it holds for levels 1 and 2 but not for 3.
  const leader = (level: number) =>
    approver(
      `第 ${level} 级审批人`,
      flow.leader_users[level - 1]?.id,
      (): boolean => level <= (settings.draft.count ?? 0),
    )
  const settings = form({
    legal: field.toggle('启用法务审核', { value: flow.legal_enabled === 1 }),
    lawyer: approver('法务审核人', flow.legal_user_id),
    count: field.select(
      '领导审核级数',
      [0, 1, 2, 3].map((count) => [count, `${count} 级`] as const),
      { value: flow.leader_levels, required: true },
    ),
    first: leader(1),
    second: leader(2),
    third: leader(3),
  })
  // The leaders are cut to the chosen number of levels before they are sent, so a leader picked
  // for a level since dropped isn't kept. A level without a person becomes id 0: with 2 levels, 7
  // and nobody give `[{ id: 7 }, { id: 0 }]`.
  const edit = () =>
    settings.edit(({ legal, lawyer = 0, count, first, second, third }) => ({
      flow: {
        legal_enabled: legal ? (1 as const) : (0 as const),
        legal_user_id: lawyer,
        leader_levels: count,
        leader_users: [first, second, third].slice(0, count).map((id = 0) => ({ id })),
      },
    }))
  drawPage(
    {
      back: ['返回 审查记录', () => show('vCtrReviewList')],
      title: '⚙️ 审核流程配置',
      sub: '配置法务与领导审核级数、审批人',
    },
    settings.panel('保存配置', () => saved(apiPost('/ctrreview/flow', edit()), { done: '流程已保存' }), {
      live: explanation,
    }),
  )
}

const explanation = () =>
  notes(
    '关闭法务、级数为 0 → 客户确认后审查即完成，不进审批',
    '只开法务 → 法务通过即完成',
    '只设领导 → 客户确认后直接进领导审核',
    '法务 + N 级领导 → 法务通过后逐级上报，最后一级通过即完成',
    '审批人未指定时，管理员/总经理可代为审核',
  )
