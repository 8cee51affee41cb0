/** What the tests of pay have in common. */
import { stateOf } from '../../api/approval/documents/record'
import { dayText } from '../../api/times'
import { keepLog } from '../production/structure/process-logs'
import { OTHER_COMPANY, type TestApp } from './app'
import type { person } from './people'

const PROOF = { amt: 1, way: '转账', serial: '', imgs: ['data:image/png;base64,AAAA'] }

/** Approves a document at all its steps, with the proof of a transfer unless nothing is to be transferred, and answers its fields. */
export async function approve(
  { must }: Pick<Awaited<ReturnType<typeof person>>, 'must'>,
  no: string,
  isTransferred = true,
) {
  const proof = isTransferred ? { ...PROOF, date: dayText() } : undefined
  for (let { st, step } = await must(`GET /approval/doc?no=${no}`); stateOf(st).waits;)
    ({ st, step } = await must('POST /approval/decide', { no, step, ok: true, op: '', proof }))
  return (await must(`GET /approval/doc?no=${no}`)).vals
}

/** Somebody has sewn so many pieces at ¥1. */
export const sew = (app: TestApp, no: string, date: string, wage: number) =>
  app.database.change(({ sql }) => {
    const step = {
      rt: '车缝',
      stepId: 0,
      seq: 1,
      step: '车缝',
      mode: '计件',
      rate: 1,
      unit: '件',
      wo: '—',
    } as const
    const made = { worker: `e${no}`, by: no, date, qty: wage, wage, bad: 0, finished: 0, filedBy: 1 }
    return keepLog({ sql, session: { company: OTHER_COMPANY } }, { ...step, ...made })
  })
