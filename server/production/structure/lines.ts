/** Running the lines: adding one, starting and stopping it, and giving it a work order. */
import type { NoticeKind } from '../../../api/messaging/notice-kinds'
import { PLANNING } from '../../../api/production/duties'
import { userOf } from '../../../api/production/floor/crews'
import type { Worker } from '../../../api/production/floor/steps'
import { LINE_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import {
  Assignment,
  ByPlace,
  type Line,
  type LinesApi,
  LineSwitch,
  Machinery,
  NewLine,
} from '../../../api/production/structure/lines'
import { Editing } from '../../../api/schemas'
import { declared } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Hears } from '../../base/hears'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { renewRows } from '../../base/upgrades'
import { notify } from '../../messaging/notices'
import { departmentNamed } from '../../org/department-ids'
import { dependOnPeople } from '../../org/duties'
import { checkedName, memberByName, membersWho, ownerOf } from '../../org/people'
import { isLeaver, NO_WORKER, replaced, workerId, workerMeant, workersMeant } from '../floor/workers'
import { started } from '../orders/after-report'
import { WORKORDERS } from '../orders/records'
import { LINE_DISPATCHES, LINES } from './records'

/**
 * Holds what a line goes through while it works, and the helpers that the setup and dispatch
 * endpoints share. Requests read their line through `lineOf`, which refuses unknown ids, and write
 * it back whole, so each put spreads the line it has read. Both ways of creating a line end in
 * `addLine`. `tellLeader` finds who hears of new work, and the two listeners at the end keep lines
 * right when departments join or people leave.
 */
export const FIRST_WORKSHOP = 'WS-01'
const right = { module: 'mes', edit: true } as const
/**
 * Without `edit`, so a leader who may only look at production still gets the notices.
 */
const SEEING = { module: 'mes' } as const

/** Nothing measures a line's load. Only the demonstration makes one up when a line starts. */
const madeUp = (change: InCompany, util: number) => (isDemoCompany(change) ? util : 0)

export const lines: Endpoints<LinesApi> = {
  'POST /line/new': {
    right: PLANNING,
    body: NewLine,
    async run(change, sent) {
      const body = declared(NewLine, sent)
      if (!body.name.trim()) refuse('请输入产线名称')
      if (body.cap <= 0) refuse('请输入日产能')
      // If nobody is found, the crew stays empty rather than holding `NO_WORKER`. Dispatching
      // takes an empty crew as a sign that the line adopts the first people sent to it.
      const leader = await workerMeant(change, body.leader)
      const line = await addLine(change, {
        ...body,
        name: checkedName(body.name, '产线名称'),
        wsId: FIRST_WORKSHOP,
        leader: leader ?? NO_WORKER,
        members: leader ? [leader] : [],
        deptId: await departmentNamed(change, body.team),
        unit: '万印/日',
      })
      await audit(change, '新增产线', `${line.id} ${line.name}`)
      return line
    },
  },

  'POST /line/edit': {
    right: PLANNING,
    body: Editing(ByPlace.properties, Machinery),
    // Only the leader is resolved anew. The members stay as they are, so a new leader isn't added
    // to the crew here.
    async run(change, body) {
      const { id } = body
      const before = await lineOf(change, id)
      const line = await LINES.edited(change, id, Machinery, body, { leader: nameOf })
      const [leader = NO_WORKER] = await workersMeant(change, [line.leader], [before.leader])
      await LINES.put(change, { ...line, name: checkedName(line.name, '产线名称'), leader })
      await audit(change, '编辑产线', id)
    },
  },

  // The request says which way to switch, so that two people who both stop a line don't start it again.
  'POST /line/switch': {
    right,
    body: LineSwitch,
    async run(change, { id, run }) {
      const line = await lineOf(change, id)
      // A line already in the wanted state is answered with the state it has, and nothing is
      // written or audited.
      if (run === Boolean(LINE_STATES[line.st].runs)) return { st: line.st }
      const util = run ? madeUp(change, 60) : 0
      const { st } = await LINES.put(change, { ...line, st: run ? '运行' : '停机维护', util })
      await audit(change, '产线状态', `${id} ${st}`)
      return { st }
    },
  },

  'POST /line/assign': {
    right,
    body: Assignment,
    // Assigning also starts the line, whatever state it was in, and stores the order as `started`
    // returns it.
    async run(change, { id, wo }) {
      const line = await lineOf(change, id)
      const order = (await WORKORDERS.get(change, wo)) ?? refuse('工单不存在')
      if (!WORK_ORDER_STATES[order.st].open) refuse('该工单已完工')
      await WORKORDERS.put(change, started(order))
      // A running line keeps its load, even 0. One that stands keeps a load other than 0;
      // otherwise it gets 55 in the demonstration and 0 in any other company.
      const util = LINE_STATES[line.st].runs ? line.util : line.util || madeUp(change, 55)
      await LINES.put(change, { ...line, wo: order.no, st: '运行', util })
      await audit(change, '分配工单', `${line.id} → ${order.no}`)
      await tellLeader(
        change,
        line,
        '📋 产线已分配工单',
        `${line.id} ${line.name} → ${order.no} ${order.prod}`,
        '生产',
        order.no,
      )
    },
  },
}

export async function lineOf(reading: InCompany, id: string) {
  return (await LINES.get(reading, id)) ?? refuse('产线不存在')
}

/** A new line is idle and has no steps. */
export async function addLine(
  change: InCompany,
  values: Pick<Line, 'name' | 'type' | 'wsId' | 'leader' | 'members'> & Partial<Line>,
) {
  // `values` comes last and so wins over the defaults, even where it holds an explicit undefined.
  // `lastStep` 0 gives the first step the id 1, and the dash in `wo` is what a line has until an
  // order is assigned.
  return LINES.put(change, {
    id: await LINES.newKey(change, (count) => `L-${padded(count, 2)}`),
    machines: [],
    team: '',
    cap: 0,
    unit: '件/日',
    st: '待机',
    util: 0,
    out: 0,
    wo: '—',
    steps: [],
    lastStep: 0,
    ...values,
  })
}

/** How a user reads somebody in a field. */
export const nameOf = ({ name }: Worker) => name

/** A leader without an account is told nothing. For one who has left or lost the right to production, the owner stands in. */
export async function tellLeader(
  change: InCompany,
  { leader }: Line,
  title: string,
  text: string,
  category: NoticeKind,
  record: string,
) {
  // The owner stands in only for a leader stored with a user. Without one, the name is looked up
  // among the members, and if nobody bears it no notice goes out.
  const user = userOf(leader)
  const member = user
    ? ((await membersWho(change, SEEING)).find(({ id }) => id === user) ?? (await ownerOf(change)))
    : await memberByName(change, leader.name)
  if (member) await notify(change, member.id, title, text, category, record)
}

/**
 * Lines of other departments yield undefined, so only those of the department that is gone get a
 * new row.
 */
export const moveLines: Hears['departmentsJoined'] = (change, gone, into) =>
  renewRows(change, LINES, (line) => (line.deptId === gone ? { ...line, deptId: into } : undefined))

/**
 * A line depends on a person who leads it or belongs to its crew; one of the two is enough for it
 * to need a successor.
 */
export const lineDuty = dependOnPeople('产线', {
  find: async (reading, person) =>
    (await LINES.all(reading)).filter(({ leader, members }) => [leader, ...members].some(isLeaver(person))),
  name: ({ name }) => name,
  right: PLANNING,
  tells: { kind: 'info' },
  // The successor becomes leader only if the leaver led the line, and otherwise just takes their
  // place in the crew.
  async pass(change, line, { id, name }, person) {
    const next = { id: workerId(id), name }
    const leader = isLeaver(person)(line.leader) ? next : line.leader
    await LINES.put(change, { ...line, leader, members: replaced(line.members, person, next) })
    // What the line is making counts the reports of those who were dispatched to it.
    const dispatch = line.cur && (await LINE_DISPATCHES.get(change, line.cur.dp))
    // Only the dispatch in `cur` is changed; earlier ones keep the people they had. Without a
    // `cur`, or if its dispatch isn't found, this is undefined and the line's own change is all
    // that is stored.
    const members = dispatch && replaced(dispatch.members, person, next)
    if (members) await LINE_DISPATCHES.put(change, { ...dispatch, members })
  },
})
