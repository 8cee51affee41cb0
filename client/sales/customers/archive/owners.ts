/** Who is in charge of a record, and the sheet in which managers say so. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import { toldApart } from '../../../../api/namesakes'
import type { Party } from '../../../../api/sales/customers/parties'
import { partyName } from '../../../../api/sales/customers/party-rules'
import { shortDay } from '../../../../api/times'
import { html, button, link, spread } from '../../../kit/page'
import { say, sheet } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { calledToday } from '../../../org/people/employees'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'

/** Who keeps the customer or supplier, with how many others, and the last visit there. */
export const keeperAndVisit = ({ owner, ownerId, collabs, visitedAt }: Party) =>
  spread(
    `👤 ${calledToday(ownerId, owner) || '未分配'}${collabs.length ? ` +${collabs.length}` : ''}`,
    visitedAt ? `最近拜访 ${shortDay(visitedAt)}` : '暂无拜访',
  )

/** A line of `facts`. */
export function ownerFact(party: Party) {
  // The names shown here are those stored with the record. The assign link is added only for users
  // with the assigning right, and it hands over the whole party that the sheet starts from.
  const { owner, collabs } = party
  return [
    '👤 负责人',
    html`${owner || '—'}${collabs.length > 0 && html` <small class="note">（协同：${collabs.join('、')}）</small>`}
    ${may(ASSIGNING) && link('🔀 分配', () => assignOwner(party))}`,
  ] as const
}

async function assignOwner(party: Party) {
  // The people are fetched at each opening, before the sheet is built, so a refusal shows its
  // message and no sheet.
  const reply = await here(apiGet('/archive/people'))
  if (!reply.ok) return say(reply.msg)
  // Gives each person the name to show in the choices, with department and id at hand to
  // distinguish people who share a name.
  const members = toldApart(
    reply.data,
    ({ name }) => name,
    ({ dept, id }) => `${dept} ${id}`,
  )
  // `collabIds` and `collabs` run in parallel: the name at a position belongs to the id at the
  // same position. Sorting or filtering one alone would pair ids with wrong names.
  const { ownerId, collabIds, collabs } = party
  // Who has left the company stays on the team until somebody else is chosen.
  const left = [[ownerId, party.owner] as const, ...collabIds.map((id, at) => [id, collabs[at]!] as const)]
  // The order of the two parts matters, since a later entry replaces an earlier one with the same
  // id. Team members 7 and 9 first enter as 已离职; if the fetched list has 7 but not 9, 7 gets its
  // plain name and only 9 keeps the mark. Replaced entries stay in place, so the current team
  // leads the choices. An id of 0 is left out.
  const people = new Map([
    ...left.filter(([id]) => id).map(([id, name]) => [id, `${name}（已离职）`] as const),
    ...[...members].map(([{ id }, name]) => [id, name] as const),
  ])
  const choices = [...people]
  // An owner id of 0 becomes undefined, so the form opens without a chosen owner and asks for one.
  const team = form({
    owner: field.one('负责人（单选）', choices, { value: ownerId || undefined, required: '请选择负责人' }),
    collabs: field.many('协同人（可多选）', choices, {
      value: collabIds.filter((id) => id),
      note: '分配后仅负责人、协同人与管理层可查看该档案',
    }),
  })
  sheet(
    '🔀 分配档案',
    (box) => [
      html`<p class="note">${partyName(party)} · ${party.id}</p>`,
      team.view(
        '保存分配',
        () =>
          saved(apiPost('/archive/assign', { id: party.id, ...team.edit((chosen) => ({ team: chosen })) }), {
            // The names in the message come from the server's reply and not from the choices made
            // in the form.
            done: ({ owner, collabs }) =>
              `已分配：负责人 ${owner}${collabs.length ? `，协同 ${collabs.join('、')}` : ''}`,
            alert: true,
          }),
        { beside: button('取消', box.close) },
      ),
    ],
    { id: 'entAssign', as: 'box' },
  )
}
