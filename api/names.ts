/** What a name may hold, and how two names are compared. Both sides run these rules. */
import { narrow } from './narrow'

/** Characters that draw nothing, so that two different names would look alike. U+2800 is the blank of Braille. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/u

/** Why a name is refused, as a text for the user; nothing for a good one. Blanks around the name don't count. */
export function nameFault(name: string, label = '姓名') {
  if (!name.trim()) return `请填写${label}`
  return UNSEEN.test(name.trim()) ? `${label}不能包含控制字符或不可见字符` : undefined
}

/** For comparing names that lists write apart: （） or (), with a blank inside or none. */
export const foldedName = (name: string) => narrow(name).replace(/\s/g, '').toLowerCase()

/** The name without the title that may follow it: 岚峪（总经理） is 岚峪. */
export function bareName(name: string) {
  const remark = name.indexOf('（')
  return (remark < 0 ? name : name.slice(0, remark)).trim()
}
