import type { Field } from '../../../../api/approval/templates'

export const isChoice = ({ t }: Pick<Field, 't'>) => t === '单选' || t === '多选' || t === '下拉'

/** The options that were entered for a field, without blanks around them. */
export function optionsOfField({ opt = '' }: Pick<Field, 'opt'>) {
  return opt
    .split('/')
    .map((option) => option.trim())
    .filter(Boolean)
}
