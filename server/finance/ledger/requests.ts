/** Who may use the books, and what they typed, ready to be stored. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import { toCents, typedNumber } from '../../../api/money'
import { refuse } from '../../base/endpoints'

export const READ = { module: 'fin' } as const
export const EDIT = BOOKKEEPING

export const checkedPeriod = (text = '') =>
  /^(19|2\d)\d\d-(0[1-9]|1[0-2])$/.test(text) ? text : refuse('期间请按 2026-12 的样子填写')

/** The number in a typed text: `empty` where nothing was typed, NaN where it is none or too large to book. */
export function figureOf(typed: number | string, empty = 0) {
  const text = String(typed).trim()
  const figure = text ? typedNumber(text) : empty
  return Math.abs(figure) <= 1e11 ? figure : NaN
}

export function typedCents(typed: number | string, label: string) {
  const yuan = figureOf(typed)
  return Number.isNaN(yuan) ? refuse(`${label}请填 1000 亿以内的数字`) : toCents(yuan)
}
