/** What a user typed, ready to be stored. */
import { typedNumber } from '../../../api/money'
import { refuse } from '../../base/endpoints'

/** A number from 0 on, sent as such or as its text; an empty text stands for `empty`. */
export function typedFigure(value: number | string | undefined = '', label: string, empty = 0) {
  const figure = String(value).trim() ? typedNumber(String(value)) : empty
  return figure >= 0 && figure <= 1e9 ? figure : refuse(`${label}请填 0 到 10 亿之间的数字`)
}
