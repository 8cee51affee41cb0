/** What an administrator sets up: workshops, the lines in them, and each line's steps and speeds. */
import { isEdit } from '../../../api/edits'
import { round } from '../../../api/money'
import { DISPATCHING } from '../../../api/production/duties'
import type { Worker } from '../../../api/production/floor/steps'
import { LINE_DISPATCH_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import { lineCapacity } from '../../../api/production/structure/line-rules'
import {
  ByPlace,
  LineFields,
  type LineStep,
  LineStepById,
  type LineSetupApi,
  NewStep,
  StepSpeeds,
  WorkshopFields,
} from '../../../api/production/structure/lines'
import { Editing, Saving } from '../../../api/schemas'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { typedRow } from '../../base/plain-lists'
import { ended } from '../../org/endings'
import { checkedName } from '../../org/people'
import { NO_WORKER, workersMeant } from '../floor/workers'
import { WORKORDERS } from '../orders/records'
import { doneAt } from './line-steps'
import { addLine, FIRST_WORKSHOP, lineOf, nameOf } from './lines'
import { LINE_DISPATCHES, LINES, WORKSHOPS } from './records'

/**
 * Keeps the workshops, lines and line steps that the other endpoints build on. People are shown in
 * the forms as names, so each save turns stored workers into text for comparing and the text back
 * into workers. A line's steps are added and deleted one at a time, or saved together with their
 * speeds, and only the latter works out the line's capacity anew. Deleting goes from the inside
 * out: a workshop must have no lines, and a line no open work.
 */
const right = DISPATCHING
/**
 * Given to a new step, and to a saved step whose unit was left empty.
 */
const SPEED_UNIT = '件/小时'

export const lineSetup: Endpoints<LineSetupApi> = {
  'POST /workshop/save': {
    right,
    body: Saving(ByPlace.properties, WorkshopFields),
    async run(change) {
      // These keys have the form of `FIRST_WORKSHOP`, which lines may name before there is any
      // workshop. With another prefix here those lines would never find theirs.
      const fresh = async () => ({ id: await WORKSHOPS.newKey(change, (count) => `WS-${padded(count, 2)}`) })
      const workshop = await typedRow(change, WORKSHOPS, WorkshopFields, fresh, { mgr: nameOf })
      const name = checkedName(workshop.name, '车间名称')
      const before = await WORKSHOPS.get(change, workshop.id)
      // An empty result becomes `NO_WORKER`, so `mgr` always holds a worker object.
      const [mgr = NO_WORKER] = await workersMeant(change, [workshop.mgr], before && [before.mgr])
      await WORKSHOPS.put(change, { ...workshop, name, mgr })
      await audit(change, '车间配置', name)
      return { id: workshop.id }
    },
  },

  'POST /workshop/del': {
    right,
    body: ByPlace,
    // Lines refer to their workshop by `wsId` and are not moved along, so one remaining line is
    // enough to refuse.
    async run(change, body) {
      const { id, name } = await workshopOf(change, body.id)
      const held = (await LINES.all(change)).filter(({ wsId }) => wsId === id)
      if (held.length) refuse(`该车间下还有 ${held.length} 条产线，请先移走`)
      await WORKSHOPS.remove(change, id)
      await audit(change, '删除车间', name)
    },
  },

  'POST /line/save': {
    right,
    body: Saving(ByPlace.properties, LineFields),
    async run(change, body) {
      const before = isEdit(body) ? await lineOf(change, body.id) : undefined
      const line = isEdit(body)
        ? await LINES.edited(change, body.id, LineFields, body, { leader: nameOf, members: namesOf })
        : declared(LineFields, body)
      const name = checkedName(line.name, '产线名称')
      // A line that comes before any workshop belongs to the first one that will be there.
      if (!line.wsId && (await WORKSHOPS.all(change)).length) refuse('请选择所属车间')
      // An empty `wsId` gets this far only while the company has no workshops.
      const wsId = line.wsId || FIRST_WORKSHOP
      // The workshop is looked up only when one was sent and it differs from before. A line that
      // waits for `WS-01` can therefore be saved again before that workshop exists.
      if (line.wsId && wsId !== before?.wsId) await workshopOf(change, wsId)
      // Leader and members share one list of former people, so somebody who changes from member to
      // leader is still among those handed to `workersMeant`.
      const crewBefore = before && [before.leader, ...before.members]
      const leader = await workersMeant(change, [line.leader], crewBefore)
      const members = await workersMeant(change, line.members, crewBefore)
      // A leader without members becomes the crew: leader A and nobody else gives members [A].
      // With neither, the leader is `NO_WORKER` and the crew stays empty, so the first dispatch
      // can fill it.
      const people = { leader: leader[0] ?? NO_WORKER, members: members.length ? members : leader }
      const checked = { name, wsId, ...people }
      // The order of the spreads matters: the stored line keeps what the form doesn't show, such
      // as its steps and `cur`, the form's values go over it, and the checked ones over those.
      const { id } = await (before
        ? LINES.put(change, { ...before, ...line, ...checked })
        : addLine(change, { ...line, ...checked }))
      await audit(change, '产线配置', name)
      return { id }
    },
  },

  'POST /line/del': {
    right,
    body: ByPlace,
    async run(change, body) {
      const { id, name, cur, wo } = await lineOf(change, body.id)
      if (cur) refuse('该产线在产中，不能删除')
      // `cur` knows only the newest dispatch, so older ones that are still open have to be
      // searched for.
      const dispatches = await LINE_DISPATCHES.all(change, { of: id })
      const dispatch = dispatches.find(({ st }) => LINE_DISPATCH_STATES[st].open)
      if (dispatch) refuse(`该产线的派工单 ${dispatch.no} 还没有完工，不能删除`)
      const order = await WORKORDERS.get(change, wo)
      if (order && WORK_ORDER_STATES[order.st].open) refuse(`该产线的工单 ${wo} 还没有完工，不能删除`)
      await ended(change, 'line', id, { title: '⛔ 产线已删除', text: `${id} ${name}`, kind: 'info' })
      await LINES.remove(change, id)
      await audit(change, '删除产线', name)
    },
  },

  'POST /line/step/add': {
    right,
    body: NewStep,
    async run(change, body) {
      const line = await lineOf(change, body.id)
      if (line.steps.length >= 100) refuse('一条产线最多 100 道工序')
      const name = checkedName(body.name, '工序名')
      // Ids count on from `lastStep` and not from the steps that are left: after 1, 2, 3 and the
      // deletion of 3, the next is 4. A reused id would let a form opened earlier change the wrong
      // step.
      const id = line.lastStep + 1
      const step = { id, name, does: await doneAt(change, name), speed: 0, unit: SPEED_UNIT }
      await LINES.put(change, { ...line, steps: [...line.steps, step], lastStep: id })
      return { id }
    },
  },

  'POST /line/step/del': {
    right,
    body: LineStepById,
    async run(change, body) {
      const line = await lineOf(change, body.id)
      // An unchanged length means that no step had this id. `lastStep` stays as it is, so the id
      // isn't given out again.
      const steps = line.steps.filter(({ id }) => id !== body.step)
      if (steps.length === line.steps.length) refuse('这道工序不存在，可能已被删除')
      if (!steps.length) refuse('至少保留一道工序')
      await LINES.put(change, { ...line, steps })
    },
  },

  'POST /line/steps': {
    right,
    body: Editing(ByPlace.properties, StepSpeeds),
    // The rows sent become the whole list, in their order. A step that is missing from them, or
    // whose name was emptied, is dropped.
    async run(change, body) {
      const line = await lineOf(change, body.id)
      const shown = { steps: line.steps.map(({ id, name, speed, unit }) => ({ id, name, speed, unit })) }
      const { steps: rows } = edited<StepSpeeds>(StepSpeeds, shown, body)
      const stepsById = new Map(line.steps.map((step) => [step.id, step]))
      const steps: LineStep[] = []
      for (const { id, speed, unit, ...row } of rows) {
        if (!row.name.trim()) continue
        const name = checkedName(row.name, '工序名')
        // The form shows no energy or equipment, so each step keeps its own.
        const before = stepsById.get(id) ?? refuse('这道工序不存在，可能已被删除')
        // With an unchanged name `doneAt` returns the step's own ties; a new name is looked up
        // among the routings' steps, and the old ties stay if none bears it.
        steps.push({
          ...before,
          name,
          does: await doneAt(change, name, before),
          speed,
          unit: unit || SPEED_UNIT,
        })
      }
      if (!steps.length) refuse('至少保留一道工序')
      // The line stores its capacity in units of ten thousand, while the answer gives it in single
      // ones: 8000 is stored as 0.8. Four decimals are just enough to keep single pieces, as 12345
      // becomes 1.2345.
      const { qty: capacity, unit } = lineCapacity({ steps })
      await LINES.put(change, { ...line, steps, cap: round(capacity / 10_000, 4), unit: `万${unit}/日` })
      const speeds = steps.map(({ name, speed }) => `${name} ${speed}`)
      await audit(change, '工序速度配置', `${line.name} ${speeds.join(' / ')}`)
      return { steps: steps.length, capacity }
    },
  },
}

/**
 * Refuses instead of returning nothing, so saving a line can call it merely to check that the
 * workshop exists.
 */
async function workshopOf(reading: InCompany, id: string) {
  return (await WORKSHOPS.get(reading, id)) ?? refuse('车间不存在')
}

/**
 * Must give the text in which the form shows a crew, since `LINES.edited` uses it for the members.
 */
const namesOf = (people: Worker[]) => people.map(nameOf).join('、')
