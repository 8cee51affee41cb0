/** What the screens of one line begin with. */
import { DISPATCHING } from '../../../api/production/duties'
import { SHIFT_HOURS } from '../../../api/production/materials/running/rules'
import type { FedLine } from '../../../api/production/materials/running/lines'
import { button, panel } from '../../kit/page'
import type { Line } from '../../../api/production/structure/lines'
import { field, form, section } from '../../kit/form'
import { apiGet } from '../../shell/requests/rest'
import { begunBy } from '../../shell/session/user'
import { drawPage, show, to } from '../../shell/routing/routing'
import { noLines } from '../structure/layout'
import { toMes } from './figures-and-marks'
import { MAPPED } from './records'

/** Every line with what its steps use. */
export const loadFedLines = () => apiGet('/mat/lines')

/** The given line, else the one last shown, else the first. */
export function chosenLine(lines: readonly FedLine[], id = MAPPED.line) {
  return id ? lines.find(({ line }) => line.id === id) : lines[0]
}

export function showNoLine(title: string) {
  drawPage({ back: toMes(), title }, panel(noLines()))
}

export const toMap = (id: string) => ['返回产线模拟图', () => show('vLineMap', id)] as const

/** Where a line gets its steps and their speeds. */
export const wayToSteps = ({ id }: Line) =>
  begunBy(DISPATCHING, button('配置工序', to('vStepCfg', id), 'small main'), '配置工序')

/** Where a line gets what it lacks. It takes in what the routings' steps of the same name do. */
export const wayToInputs = (line: Line) =>
  line.steps.length ? button('工艺路线', to('vRouting'), 'small main') : wayToSteps(line)

/** As the user has set them. */
let hoursSet = SHIFT_HOURS
export const shiftHours = () => hoursSet

/** The field for the length of the shift. */
export function shiftField() {
  const shift = form(
    { hours: field.number('本班开机时长（小时）', { value: shiftHours() }) },
    ({ hours = 0 }) => (hoursSet = hours > 0 ? hours : SHIFT_HOURS),
  )
  return () => section('', shift.fields())
}
