/** The run state of each step of a line, and its downtime. */
import { sum, toYuan } from '../../../api/money'
import { downMinutes, type RunState, stepKey, stepLabel } from '../../../api/production/materials/line-rules'
import { NewDowntime, NewState, type RunningApi } from '../../../api/production/materials/lines'
import { dayText } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { type InCompany, list } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { LINES, ROUTINGS } from '../structure/records'
import { demoDowntime, demoStepStates } from './demo-lines'
import { fedLines } from './feeds'
import { edit, read } from './records'

const STEP_RUN_STATE = list('stepStates', { key: 'key', read, demo: demoStepStates })
export const DOWNTIME = list('downtime', { key: 'id', read, at: ({ date }) => date, demo: demoDowntime })

export const running: Endpoints<RunningApi> = {
  'GET /mat/lines': { right: read, run: fedLines },

  'GET /mat/line-wages': {
    right: read,
    async run(reading) {
      const names = (await LINES.get(reading, reading.query.line ?? ''))?.steps.map(({ name }) => name) ?? []
      const steps = new Set(
        (await ROUTINGS.all(reading)).flatMap(({ code, steps }) =>
          steps.filter(({ name }) => names.includes(name)).map(({ seq }) => `${code} ${seq}`),
        ),
      )
      const totals = await reading.sql<{ rt: string; seq: number; reports: number; cents: number }>`
        select rt, seq, reports, cents from process_totals where company = ${reading.session.company}`
      const own = totals.filter(({ rt, seq }) => steps.has(`${rt} ${seq}`))
      return { reports: sum(own, ({ reports }) => reports), wage: toYuan(sum(own, ({ cents }) => cents)) }
    },
  },

  'POST /mat/step-state': {
    right: edit,
    body: NewState,
    async run(change) {
      const { at, st } = change.body
      const line = (await LINES.get(change, change.body.line)) ?? refuse('产线不存在')
      if (at === undefined) {
        for (const each of line.steps.keys()) await setState(change, line.id, each, st)
        await audit(change, '产线状态调整', `${line.name} 全部${st}`)
      } else {
        const step = line.steps[at] ?? refuse('工序不存在')
        await setState(change, line.id, at, st)
        await audit(change, '工序状态', `${line.name} 第${at + 1}道 ${step.name} → ${st}`)
      }
      return null
    },
  },

  'POST /mat/downtime': {
    right: edit,
    body: NewDowntime,
    async run(change) {
      const { at, reason, from, to, note } = change.body
      const line = (await LINES.get(change, change.body.line)) ?? refuse('产线不存在')
      const { min } = await DOWNTIME.put(change, {
        id: newId(),
        date: dayText(),
        line: line.name,
        step: stepLabel(line.steps[at] ?? refuse('工序不存在'), at),
        reason,
        from,
        to,
        min: downMinutes(from, to),
        by: change.session.name,
        note,
        demo: line.demo && ['line', 'step'],
      })
      if (min) await setState(change, line.id, at, '异常')
      await audit(change, '停机登记', `${line.name} ${reason} ${min}分钟`)
      return { min }
    },
  },
}

function setState(change: InCompany, lineId: string, at: number, st: RunState) {
  return STEP_RUN_STATE.put(change, { key: stepKey(lineId, at), st })
}
