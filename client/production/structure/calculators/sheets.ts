/** The calculators that rise as a sheet. They store and send nothing. */
import { nothing } from 'lit-html'
import { calculate, type Calculator, type Result } from '../../../../api/production/structure/calculator'
import { calcImposition } from '../../../../api/production/structure/paper-calculators'
import * as trades from '../../../../api/production/structure/trade-calculators'
import { button } from '../../../kit/buttons'
import { sheet } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { toned } from '../../../kit/figures'
import { field, form } from '../../../kit/form'
import { toast } from '../../../kit/toast'
import { note, sideBySide } from '../pieces'
import { resultPanel } from './result'

export const vImposition = () => calcSheet(calcImposition)
export const vScrap = () => calcSheet(trades.calcScrap)
export const vCutPlan = () => calcSheet(trades.calcCutPlan)
export const vMoldLife = () => calcSheet(trades.calcMoldLife)
export const vFirstPiece = () => calcSheet(trades.calcFirstPiece)
export const vShelfLife = () => calcSheet(trades.calcShelfLife)
export const vBoardOpt = () => calcSheet(trades.calcBoardOpt)
export const vLaborHours = () => calcSheet(trades.calcLaborHours)
export const vFormula = () => calcSheet(trades.calcFormula)
export const vWireLen = () => calcSheet(trades.calcWireLen)

function calcSheet(calculator: Calculator<any>) {
  const fields = Object.entries(calculator.inputs).map(
    ([key, [label, value, unit]]) =>
      [key, field.number(unit ? `${label}（${unit}）` : label, { value })] as const,
  )
  const inputs = form(Object.fromEntries(fields))
  let result: Result | undefined
  const compute = () =>
    inputs.submit((typed) => {
      const answer = calculate(calculator, typed)
      if (typeof answer === 'string') return toast(answer, false)
      result = answer
      box.redraw()
      $('#calcSheet > :last-child')?.scrollIntoView({ block: 'nearest' })
    })
  const box = sheet(
    calculator.title,
    () => [
      note(calculator.sub),
      sideBySide(inputs.fields()),
      button('开始计算', compute, 'main'),
      result ? calcShow(result) : nothing,
    ],
    { id: 'calcSheet' },
  )
}

function calcShow({ rows, verdict, note: text = '' }: Result) {
  const judged = verdict ? toned(verdict[0], verdict[1]) : nothing
  return [resultPanel(rows, '计算结果'), note([judged, text])]
}
