/** What an administrator sets up: workshops, the lines in them, and each line's steps and speeds. */
import { round } from '../../../api/money'
import { lineCap } from '../../../api/production/structure/line-rules'
import {
  ById,
  LineForm,
  type LineSetupApi,
  NewStep,
  StepAt,
  StepSpeeds,
  WorkshopForm,
} from '../../../api/production/structure/lines'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { edited } from './demo-marks'
import { addLine, FIRST_WORKSHOP, lineOf } from './lines'
import { LINES, WORKSHOPS } from './records'

const right = { role: 'admin' } as const
const SPEED_UNIT = '件/小时'

export const lineSetup: Endpoints<LineSetupApi> = {
  'POST /workshop/save': {
    right,
    body: WorkshopForm,
    async run(change) {
      const { id, mgr, area, note } = change.body
      const name = checkedName(change.body.name, '车间名称')
      const key = id
        ? (await workshopOf(change, id)).id
        : await WORKSHOPS.newKey(change, (count) => `WS-${padded(count, 2)}`)
      await WORKSHOPS.put(change, { id: key, name, mgr: mgr || '—', area, note })
      await audit(change, '车间配置', name)
      return null
    },
  },

  'POST /workshop/del': {
    right,
    body: ById,
    async run(change) {
      const { id, name } = await workshopOf(change, change.body.id)
      const held = (await LINES.all(change)).filter(({ wsId }) => wsId === id)
      if (held.length) refuse(`该车间下还有 ${held.length} 条产线，请先移走`)
      await WORKSHOPS.remove(change, id)
      await audit(change, '删除车间', name)
      return null
    },
  },

  'POST /line/save': {
    right,
    body: LineForm,
    async run(change) {
      const { id, type, members } = change.body
      const before = id ? await lineOf(change, id) : undefined
      const name = checkedName(change.body.name, '产线名称')
      const wsId = change.body.wsId || FIRST_WORKSHOP
      if (change.body.wsId && wsId !== before?.wsId) await workshopOf(change, wsId)
      const leader = change.body.leader || '—'
      const values = { name, wsId, type, leader, members: members.length ? [...new Set(members)] : [leader] }
      await (before ? LINES.put(change, edited(before, values)) : addLine(change, values))
      await audit(change, '产线配置', name)
      return null
    },
  },

  'POST /line/del': {
    right,
    body: ById,
    async run(change) {
      const { id, name, cur } = await lineOf(change, change.body.id)
      if (cur) refuse('该产线在产中，不能删除')
      await LINES.remove(change, id)
      await audit(change, '删除产线', name)
      return null
    },
  },

  'POST /line/step/add': {
    right,
    body: NewStep,
    async run(change) {
      const line = await lineOf(change, change.body.id)
      if (line.steps.length >= 100) refuse('一条产线最多 100 道工序')
      const step = { name: checkedName(change.body.name, '工序名'), speed: 0, unit: SPEED_UNIT }
      await LINES.put(change, edited(line, { steps: [...line.steps, step] }))
      return null
    },
  },

  'POST /line/step/del': {
    right,
    body: StepAt,
    async run(change) {
      const line = await lineWithSteps(change, change.body.id, change.body.of)
      if (line.steps.length <= 1) refuse('至少保留一道工序')
      await LINES.put(change, { ...line, steps: line.steps.toSpliced(change.body.at, 1) })
      return null
    },
  },

  'POST /line/steps': {
    right,
    body: StepSpeeds,
    async run(change) {
      const { id, rows } = change.body
      const line = await lineWithSteps(change, id, rows.length)
      // The form shows no energy or equipment, so each step keeps its own.
      const steps = rows.flatMap(({ name, speed, unit }, at) =>
        name.trim()
          ? { ...line.steps[at], name: checkedName(name, '工序名'), speed, unit: unit || SPEED_UNIT }
          : [],
      )
      if (!steps.length) refuse('至少保留一道工序')
      const capacity = lineCap({ steps })
      await LINES.put(change, edited(line, { steps, cap: round(capacity / 10_000), unit: '万件/日' }))
      const speeds = steps.map(({ name, speed }) => `${name} ${speed}`)
      await audit(change, '工序速度配置', `${line.name} ${speeds.join(' / ')}`)
      return { steps: steps.length, capacity }
    },
  },
}

async function workshopOf(reading: InCompany, id: string) {
  return (await WORKSHOPS.get(reading, id)) ?? refuse('车间不存在')
}

/** Every report changes a busy line's `rev`, so a stale step form is told by its number of steps. */
async function lineWithSteps(reading: InCompany, id: string, count: number) {
  const line = await lineOf(reading, id)
  return line.steps.length === count ? line : refuse('这条产线的工序刚被其他人修改过，请重新打开后再保存')
}
