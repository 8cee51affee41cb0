/** Shows a message for a moment; `ok` false marks a failure. */
export function toast(msg: string, ok?: boolean) {
  const box = document.createElement('div')
  box.className = ok === false ? 'toast bad' : 'toast'
  box.setAttribute('role', 'status')
  box.textContent = msg
  document.body.append(box)
  // In the browser's top layer a message stands above dialogs too.
  if ('popover' in box) {
    box.popover = 'manual'
    box.showPopover()
  }
  setTimeout(() => box.classList.add('going'), 1300)
  setTimeout(() => box.remove(), 1650)
}
