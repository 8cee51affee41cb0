import type { View } from './page'

/** How labels are put into the words of the device's industry. The shell sets it at the start. */
export const wording = { of: (label: string) => label }

/** A label in the industry's words. A template is left alone: its fixed text is changed when it is drawn. */
export function worded<Label extends View>(label: Label): Label | string {
  return typeof label === 'string' ? wording.of(label) : label
}
