/** A line's steps and their speeds. Adding and removing a step act on the line at once. */
import { amountsText } from '../../../kit/amounts'
import { repeat } from 'lit-html/directives/repeat.js'
import { bottleneckOf, lineCapacity } from '../../../../api/production/structure/line-rules'
import type { StepSpeed } from '../../../../api/production/structure/lines'
import { html, stack, busy, button, callout, panel, notes, toast } from '../../../kit/page'
import { fmt } from '../../../kit/records'
import { Editor } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { inTrade } from '../../../shell/words/industry-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { drawGone } from '../layout'
import { lineOf, LINES, workshopOf, WORKSHOPS } from '../records'

/**
 * The state of one open page, shared by the drawing and by the three actions below. They change
 * this object in place, so the page must read its lists from here on each drawing.
 */
interface Speeds {
  line: NonNullable<ReturnType<typeof lineOf>>
  /** What stands on the back end. Adding and removing a step change it at once. */
  stored: StepSpeed[]
  /**
   * One form per step, holding what is typed but not yet saved. Adding or removing a step touches
   * its own row alone, so entries in the other rows survive.
   */
  rows: StepRow[]
  added: ReturnType<typeof newStepForm>
  editor: Editor
}
type StepRow = ReturnType<typeof stepRow>

/**
 * Opens the page for one line. Nothing typed into the rows reaches the back end until saveSpeeds
 * runs.
 */
export async function vStepCfg(id: string) {
  await ready([WORKSHOPS, LINES])
  const line = lineOf(id)
  if (!line) return drawGone('产线')
  // Copies the steps, so that later changes to stored leave the loaded line untouched.
  const stored = line.steps.map(({ id, name, speed, unit }) => ({ id, name, speed, unit }))
  const added = newStepForm()
  const speeds: Speeds = { line, stored, rows: stored.map(stepRow), added, editor: new Editor() }
  // The row object itself is the key in repeat(), which keeps the input elements with their form
  // when a row above is removed. The position is used for the labels only, counted from 1.
  const entry = (row: StepRow, at: number) =>
    html`<div class="line plant-three" role="group" aria-label="第 ${at + 1} 道">
      ${row.fields()}
      <button
        class="off"
        aria-label="删除第 ${at + 1} 道"
        @click=${(event: Event) => busy(event.currentTarget as HTMLElement, () => removeStep(speeds, row))}
      >
        ✕
      </button>
    </div>`
  // Given as a function so that it can be drawn again. It takes rows from speeds anew, since
  // removeStep puts another array in its place.
  drawPage(() => {
    const { rows } = speeds
    // The bottleneck and capacity below follow the drafts, not the saved steps. A blank speed
    // counts as 0 and a row without a name is left out.
    const steps = rows.map(({ draft }) => ({ ...draft, speed: draft.speed ?? 0 })).filter(({ name }) => name)
    const slowest = bottleneckOf(steps)
    return [
      {
        back: ['返回配置', () => show('vLineSetup')],
        title: html`${line.name} · 工序与速度`,
        sub: html`${line.id} · ${workshopOf(line.wsId)?.name ?? '—'}`,
      },
      callout('按工序顺序填写速度；产线产能 = 最慢工序（瓶颈）× 有效工时。'),
      panel(
        stack(
          repeat(rows, (row) => row, entry),
          added.fields(),
          button('＋ 加工序', () => addStep(speeds), rows.length ? '' : 'main'),
        ),
      ),
      notes(
        html`当前瓶颈：${slowest ? `${slowest.name} ${fmt(slowest.speed)} ${slowest.unit}` : '未设置速度'}`,
        `8 小时产能：${amountsText([lineCapacity({ steps })])}`,
      ),
      button('保存工序与速度', () => saveSpeeds(speeds), rows.length ? 'main' : ''),
    ]
  })
}

const newStepForm = () =>
  form({
    name: field.text('新增工序', {
      hint: inTrade('新增工序名，如 压纹', '新增工序名，如 包装'),
      max: 40,
      required: '请填写工序名',
    }),
  })

/**
 * The id is attached to the form object and is not a field, so it cannot be edited and still
 * identifies the step on removal and saving. A speed of 0 is shown as a blank input.
 */
function stepRow({ id, name, speed, unit }: StepSpeed) {
  const fields = {
    name: field.text('工序名', { value: name, max: 40 }),
    speed: field.number('速度', { value: speed || undefined, min: 0 }),
    unit: field.text('单位', { value: unit, max: 20 }),
  }
  return Object.assign(form(fields), { id })
}

/**
 * The back end gives the new step its id, so the row is made from the answer. It goes into stored
 * as well as rows, as the step already exists there, and the input is then cleared for the next
 * name.
 */
const addStep = (speeds: Speeds) =>
  speeds.added.submit(({ name }) =>
    saved(apiPost('/line/step/add', { id: speeds.line.id, name }), {
      next({ id }) {
        const step = { id, name, speed: 0, unit: '件/小时' }
        speeds.stored.push(step)
        speeds.rows.push(stepRow(step))
        speeds.added.reset()
      },
    }),
  )

/**
 * The last row cannot be removed. After the answer both lists are filtered by id, which keeps
 * stored in line with the back end and leaves the other drafts alone.
 */
function removeStep(speeds: Speeds, { id }: StepRow) {
  if (speeds.rows.length <= 1) return toast('至少保留一道工序', false)
  return saved(apiPost('/line/step/del', { id: speeds.line.id, step: id }), {
    next() {
      speeds.stored = speeds.stored.filter((step) => step.id !== id)
      speeds.rows = speeds.rows.filter((row) => row.id !== id)
    },
  })
}

/**
 * Completes the rows one after another and stops at the first that is not valid, so no partial
 * list is sent.
 */
async function saveSpeeds({ line: { id }, stored, rows, editor }: Speeds) {
  const steps: StepSpeed[] = []
  for (const row of rows) {
    const entered = await row.complete()
    if (!entered) return
    // The id is set after the spread because the entered values do not include it; a blank speed
    // becomes 0.
    steps.push({ ...entered, id: row.id, speed: entered.speed ?? 0 })
  }
  // The editor receives the steps as stored and as entered, so stored must have followed the
  // additions and removals made since the page opened.
  await saved(apiPost('/line/steps', { id, ...editor.edit({ steps: stored }, { steps }) }), {
    done: ({ steps, capacity }) => `已保存：${steps} 道工序，8 小时产能 ${fmt(capacity)}`,
    next: () => show('vLineSetup'),
  })
}
