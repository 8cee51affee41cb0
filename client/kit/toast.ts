/** Shows a message for a moment; `ok` false marks a failure, which stays as long as it takes to read. */
export function toast(msg: string, ok?: boolean) {
  // An earlier failure may still stand at the same place.
  document.querySelector('.toast.bad')?.remove()
  const box = document.createElement('div')
  box.className = ok === false ? 'toast bad' : 'toast'
  box.setAttribute('role', ok === false ? 'alert' : 'status')
  box.textContent = msg
  document.body.append(box)
  // In the browser's top layer a message stands above dialogs too.
  if ('popover' in box) {
    box.popover = 'manual'
    box.showPopover()
  }
  const stays = ok === false ? Math.min(2000 + 150 * msg.length, 12_000) : 1300
  setTimeout(() => box.classList.add('going'), stays)
  setTimeout(() => box.remove(), stays + 350)
}
