/**
 * What is drawn by a function follows what it is drawn from: it's drawn again after whatever the user does, and after each reply. So no
 * screen says that a tab, a filter or a figure has changed.
 */
export const following = new Set<() => unknown>()

let due: ReturnType<typeof setTimeout> | undefined

function drawNow() {
  clearTimeout(due)
  due = undefined
  for (const draw of following)
    try {
      draw()
    } catch (error) {
      // A page whose record has gone doesn't keep the sheet over it from following.
      reportError(error)
    }
}

/** For what changes by itself: a second has passed, or a device has reported. What has been awaited goes on before that. */
export const drawAgain = () => void (due ??= setTimeout(drawNow))

for (const done of ['click', 'input', 'compositionend', 'change', 'toggle', 'drop', 'storage'])
  addEventListener(done, drawAgain, true)
addEventListener('keydown', ({ key }) => key === 'Enter' && drawAgain(), true)
// The second of two quick taps meets what the first one has changed.
addEventListener('pointerdown', () => due && drawNow(), true)
