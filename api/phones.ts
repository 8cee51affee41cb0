/** Phone numbers, as both sides check, clean and mask them. */
import { narrow } from './narrow'

/** Whether it is a whole mobile number. */
export function isPhone(text: string) {
  return /^1\d{10}$/.test(text)
}

/** A mobile number without what people copy with it: blanks, dashes and +86. Other numbers stay as they are. */
export function plainPhone(text: string) {
  const digits = barePhone(text)
  return isPhone(digits) ? digits : text.trim()
}

/** Any number that a stranger typed on a public page. Some keyboards type full-width digits. */
export const barePhone = (typed = '') =>
  narrow(typed)
    .replace(/[\s-]/g, '')
    .replace(/^\+?86(?=1\d{10}$)/, '')

/** 138****0001 */
export function maskTel(number: string) {
  return `${number.slice(0, 3)}****${number.slice(-4)}`
}
