/** The page loads again, or stays a while for nothing but copying. */

/** Another page shows this one as a part of its own, without the bars. */
export function isEmbedded() {
  return document.documentElement.classList.contains('embedded')
}

/** An embedded part has the page around it load again. By itself, it would come back there as the whole application. */
export function reloadPage() {
  ;(isEmbedded() ? window.top! : window).location.reload()
}

let isOver = false

/** The session has ended, but its user wants to copy what they had typed: the page stays, for that screen alone. */
export function keepForCopying() {
  isOver = true
}

export const isKeptForCopying = () => isOver
