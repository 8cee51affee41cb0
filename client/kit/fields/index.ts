/** The kinds of fields that a form is made of. */
import { fromMonth, many, one, select, toggle } from './chosen'
import { custom, photos, rows, signature } from './composed'
import { amount, date, moment, month, number, password, phone, text, time } from './typed'

export const field = {
  text,
  phone,
  password,
  number,
  amount,
  date,
  month,
  fromMonth,
  time,
  moment,
  select,
  one,
  many,
  toggle,
  photos,
  signature,
  rows,
  custom,
}
