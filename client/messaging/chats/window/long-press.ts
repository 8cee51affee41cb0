/** A finger that rests on something. */

const REST = 480

export function onLongPress(press: PointerEvent, act: () => void) {
  if (press.pointerType === 'mouse') return
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const timer = setTimeout(() => {
    // Lifting the finger is no tap, and the browser's own long press opens nothing a second time.
    for (const name of ['click', 'contextmenu']) addEventListener(name, swallow, options)
    act()
  }, REST)
  const moved = ({ clientX, clientY }: PointerEvent) => {
    if (Math.abs(clientX - press.clientX) > 8 || Math.abs(clientY - press.clientY) > 8) clearTimeout(timer)
  }
  addEventListener('pointermove', moved, options)
  for (const name of ['pointerup', 'pointercancel', 'contextmenu'])
    addEventListener(name, () => clearTimeout(timer), options)
  // The next press or key begins afresh.
  for (const name of ['pointerdown', 'keydown'])
    addEventListener(name, () => (clearTimeout(timer), listening.abort()), options)
}

function swallow(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}
