import { leaveLayer } from '../../kit/dialogs'

/**
 * What gives way to the next screen: the sheets from which it was opened, and sometimes the shown screen.
 *
 * Whether the shown screen drops out of the trail when another one opens: it is still opening and so only leads on, its
 * form has just been saved, or its back link was tapped. Whatever the user does next ends that.
 */
let reason: 'opening' | 'saved' | 'back link' | undefined
/** Those that were open when the user last tapped. */
let sheets: HTMLDialogElement[] = []

for (const type of ['click', 'keydown']) {
  const note = ({ target }: Event) => {
    reason = target instanceof Element && target.closest('#content .back') ? 'back link' : undefined
    sheets = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')]
  }
  addEventListener(type, note, true)
}

/** Another page draws. A message that has come with it stays. */
export function closeSheets() {
  sheets.splice(0).forEach(leaveLayer)
}

export const givesWay = () => reason !== undefined

/** The user has just tapped the page's ‹. */
export const tappedBack = () => reason === 'back link'

/** The page's form has just been saved. */
export const hasSaved = () => reason === 'saved'

export const stay = () => void (reason = undefined)

export const leadsOn = () => void (reason = 'opening')

export function endLeadingOn() {
  if (reason === 'opening') stay()
}

/** The page's form has been saved: if that leads to another screen, Back doesn't return into the form. */
export const formSaved = () => void (reason = 'saved')
