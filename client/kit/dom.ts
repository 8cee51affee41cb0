/** The first element of the page that matches the selector. */
export function $<E extends HTMLElement = HTMLElement>(selector: string): E | null {
  return document.querySelector<E>(selector)
}
