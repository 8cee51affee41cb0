/** The run state of each step of a line, and its downtime. */
import { sum, toYuan } from '../../../../api/money'
import { stepCode } from '../../../../api/production/floor/step-codes'
import {
  downMinutes,
  minuteOfDay,
  minutesByReason,
  type RunState,
  stepKey,
  stepLabel,
} from '../../../../api/production/materials/running/rules'
import { NewDowntime, NewState, type RunningApi } from '../../../../api/production/materials/running/lines'
import { PLANNING } from '../../../../api/production/duties'
import type { Line, LineStep } from '../../../../api/production/structure/lines'
import { ById } from '../../../../api/schemas'
import { dayText, timeText } from '../../../../api/times'
import { demand, type Endpoints, refuse, audit } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import { type InCompany, list } from '../../../base/lists'
import { dayOf } from '../../../base/same-event'
import { seesWagesOf } from '../../structure/process-logs'
import { LINES } from '../../structure/records'
import { demoDowntime, demoStepStates } from './demo'
import { fedLines } from './feeds'
import { edit, read } from '../records'

const STEP_RUN_STATE = list('stepStates', { key: 'key', read, demo: demoStepStates })
export const DOWNTIME = list('downtime', {
  read,
  of: ({ at }) => at,
  at: ({ date }) => date,
  demo: demoDowntime,
})
const stops = DOWNTIME.derived(({ reason, min }) => ({ reason, min }))

export const running: Endpoints<RunningApi> = {
  'GET /mat/lines': { right: read, run: fedLines },

  'GET /mat/line-wages': {
    right: read,
    async run(reading, query) {
      const line = await LINES.get(reading, query.line ?? '')
      const done = new Set(line?.steps.flatMap(({ does }) => does))
      const totals = await reading.sql<{
        rt: string
        id: number
        person: string
        reports: number
        cents: number
      }>`
        select rt, step_id as id, person, reports, cents from process_totals
        where company = ${reading.session.company}`
      const own = totals.filter(
        ({ rt, id, person }) => done.has(stepCode(rt, { id })) && seesWagesOf(reading.session, person),
      )
      return { reports: sum(own, ({ reports }) => reports), wage: toYuan(sum(own, ({ cents }) => cents)) }
    },
  },

  'GET /mat/downtime': {
    right: read,
    async run(reading) {
      const all = (await stops(reading)).toReversed()
      return { count: all.length, min: sum(all, ({ min }) => min), reasons: minutesByReason(all) }
    },
  },

  'POST /mat/step-state': {
    right: edit,
    body: NewState,
    async run(change, body) {
      const { step: id, st } = body
      const line = (await LINES.get(change, body.line)) ?? refuse('产线不存在')
      if (id === undefined) {
        for (const step of line.steps) await setState(change, line.id, step, st)
        await audit(change, '产线状态调整', `${line.name} 全部${st}`)
      } else {
        const { step, at } = lineStepOf(line, id)
        await setState(change, line.id, step, st)
        await audit(change, '工序状态', `${line.name} 第${at + 1}道 ${step.name} → ${st}`)
      }
    },
  },

  'POST /mat/downtime': {
    right: edit,
    body: NewDowntime,
    again: true,
    async run(change, body) {
      const { reason, from, to, note } = body
      const line = (await LINES.get(change, body.line)) ?? refuse('产线不存在')
      const { step, at } = lineStepOf(line, body.step)
      const place = { at: stepKey(line.id, step), line: line.name, step: stepLabel(step, at) }
      const min = downMinutes(from, to)
      await DOWNTIME.put(change, {
        ...place,
        id: newId(),
        date: dayOf(change, dayOfStop(from, reason)),
        reason,
        from,
        to,
        min,
        by: change.session.name,
        filedBy: change.session.user,
        note,
      })
      if (min) await setState(change, line.id, step, '异常')
      await audit(change, '停机登记', `${line.name} ${reason} ${min}分钟`)
      return { min }
    },
  },

  'POST /mat/downtime/undo': {
    right: edit,
    body: ById,
    async run(change, body) {
      const record = (await DOWNTIME.get(change, body.id)) ?? refuse('停机记录不存在，可能已撤回')
      const { id, date, line, step, reason, from, to, min, filedBy } = record
      if (filedBy !== change.session.user) demand(change.session, PLANNING)
      await DOWNTIME.remove(change, id)
      await audit(change, '撤回停机记录', `${date} ${line} ${step} ${reason} ${min}分钟`, {
        day: date,
        named: [reason, from, to],
      })
    },
  },
}

/**
 * What has stopped a line is entered afterwards, so a time that is still to come was yesterday's. The form proposes the
 * device's own time, which may be somewhat ahead.
 */
function dayOfStop(from: string, reason: string) {
  const isToCome = minuteOfDay(from) > minuteOfDay(timeText().slice(11, 16)) + 60
  return dayText(isToCome && reason !== '计划停机' ? -1 : 0)
}

function setState(change: InCompany, lineId: string, step: LineStep, st: RunState) {
  return STEP_RUN_STATE.put(change, { key: stepKey(lineId, step), st })
}

/** The step of a line with its position, from 0. */
function lineStepOf({ steps }: Line, id: number) {
  const at = steps.findIndex((step) => step.id === id)
  return { step: steps[at] ?? refuse('工序不存在'), at }
}
