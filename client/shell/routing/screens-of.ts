import { type Words, words } from '../../../api/word-list'

/** The screens that one file exports: `screensOf(() => import('./members'), 'vMemberDetail vMemberEdit')`. */
export function screensOf<Names extends string, Module extends Record<Words<Names>, unknown>>(
  load: () => Promise<Module>,
  names: Names,
) {
  return Object.fromEntries(words(names).map((name) => [name, load])) as Record<Words<Names>, typeof load>
}
