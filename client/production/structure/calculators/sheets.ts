/** The calculators that rise as a sheet. They store and send nothing. */
import { calculate, type Calculator, type Result } from '../../../../api/production/structure/calculator'
import { calcImposition } from '../../../../api/production/structure/paper-calculators'
import * as trades from '../../../../api/production/structure/trade-calculators'
import { button, toast, sideBySide, type View } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { $ } from '../../../kit/dom'
import { toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { leading } from '../../../shell/words/hints'
import { mayOpen } from '../../../shell/routing/screen-rights'
import { note } from '../layout'
import { resultPanel } from './result'

/**
 * Each of these makes a new form when it is opened, so figures typed earlier do not come back.
 */
export const vImposition = () => calculatorScreen(calcImposition)
export const vScrap = () => calculatorScreen(trades.calcScrap)
export const vCutPlan = () => calculatorScreen(trades.calcCutPlan)
export const vMoldLife = () => calculatorScreen(trades.calcMoldLife)
export const vFirstPiece = () => calculatorScreen(trades.calcFirstPiece)
/**
 * Whoever may not open the expiry screen gets false instead of the link, and the sheet then leaves
 * that line out.
 */
export const vShelfLife = () =>
  calculatorScreen(
    trades.calcShelfLife,
    mayOpen('vLotExpiry') && leading('仓库里快到期的批次在「保质期预警」', 'vLotExpiry'),
  )
export const vBoardOpt = () => calculatorScreen(trades.calcBoardOpt)
export const vLaborHours = () => calculatorScreen(trades.calcLaborHours)
export const vFormula = () => calculatorScreen(trades.calcFormula)
export const vWireLen = () => calculatorScreen(trades.calcWireLen)

/** `records` leads to where the company's own figures stand. */
function calculatorScreen(calculator: Calculator<any>, records: View = false) {
  // The keys of the calculator's inputs are kept as the form's keys, because `calculate` looks for
  // the typed figures under the same names. A label "长" with the unit "mm" becomes "长（mm）";
  // without a unit the label stays as it is.
  const fields = Object.entries(calculator.inputs).map(
    ([key, [label, value, unit]]) =>
      [key, field.number(unit ? `${label}（${unit}）` : label, { value })] as const,
  )
  const inputs = form(Object.fromEntries(fields))
  // Stays undefined until the first successful reckoning, so the sheet opens without a result.
  let result: Result | undefined
  const compute = () =>
    inputs.submit((typed) => {
      // A text instead of a result is the reason why nothing could be reckoned. It is shown as a
      // message, and a result from before stays in place.
      const answer = calculate(calculator, typed)
      if (typeof answer === 'string') return toast(answer, false)
      result = answer
      // Scrolling waits for the next turn, when the result has been drawn as the sheet's last
      // child. If the sheet has been closed by then, nothing happens.
      setTimeout(() => $('#calcSheet > :last-child')?.scrollIntoView({ block: 'nearest' }))
    })
  sheet(
    calculator.title,
    () => [
      note(calculator.sub),
      !!records && note(records),
      sideBySide(inputs.fields()),
      button('开始计算', compute, 'main'),
      result && showResult(result),
    ],
    { id: 'calcSheet' },
  )
}

/**
 * The verdict is a pair of text and tone, and both it and the note may be missing; the figures are
 * drawn in either case.
 */
function showResult({ rows, verdict, note: text = '' }: Result) {
  const judged = verdict && toned(verdict[0], verdict[1])
  return [resultPanel(rows, '计算结果'), note([judged, text])]
}
