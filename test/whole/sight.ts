/** Tells what an eye and a thumb would miss on a phone. The page gets this function as text. */
export function sight() {
  const sheet = inspecting.sheet()
  const part = sheet ?? inspecting.content()
  const scroller = sheet ?? document.scrollingElement!
  const faults = new Set<string>()
  const all = (selector: string, within: ParentNode = part) =>
    inspecting.all(selector, within).filter((each) => each.checkVisibility())
  const scrollTo = (top: number) => scroller.scrollTo({ top, behavior: 'instant' })
  const wordsOf = (element: HTMLElement) =>
    (element.ariaLabel || element.innerText || element.className).replace(/[\d\s]+/g, ' ').slice(0, 24)

  // Rows out of sight have no content until the next frame, a sheet is still rising, and a notice passes by itself.
  const still = new CSSStyleSheet()
  still.replaceSync(`* { content-visibility: visible !important; animation: none !important }
    .new-message, .toast { display: none !important }`)
  document.adoptedStyleSheets.push(still)
  scrollTo(0)
  lookAtTables()
  if (!sheet) lookUnderButtons()
  lookAtControls()
  scrollTo(0)
  document.adoptedStyleSheets.pop()
  return [...faults]

  function rangeOf(node: Node) {
    const range = document.createRange()
    range.selectNodeContents(node)
    return range
  }

  /** The element that keeps its place while the page scrolls, if there is one around this. */
  function pinnedAround(element: Element | null) {
    for (let each = element; each && each !== sheet && each !== document.body; each = each.parentElement)
      if (/sticky|fixed/.test(getComputedStyle(each).position)) return each as HTMLElement
    return undefined
  }

  /** A table that scrolls sideways may hide notes, but no state, no amount and no action. */
  function lookAtTables() {
    for (const table of all('table') as HTMLTableElement[]) {
      const edge = (table.closest('.scroll') ?? table.parentElement!).getBoundingClientRect().right + 3
      const lines = (all('tbody tr:has(td + td)', table) as HTMLTableRowElement[]).slice(0, 8)
      const headings = [...(table.tHead?.rows[0]?.cells ?? [])].map(({ textContent }) => textContent.trim())
      headings.forEach((heading, at) => {
        const cells = lines.map(({ cells }) => cells[at]).filter((cell) => cell !== undefined)
        if (!cells.some((cell) => rangeOf(cell).getBoundingClientRect().right > edge)) return
        const has = (selector: string) => cells.some((cell) => cell.querySelector(selector))
        const isAmount =
          /[额价款费]|成本|工资/.test(heading) || cells.some((cell) => cell.innerText.includes('¥'))
        if (isAmount || has('.tag, button:not(.opens), a, input, select') || /状态|等级/.test(heading))
          faults.add(`the column "${heading}" lies beyond the edge`)
      })
    }
  }

  /** A floating button covers no text of the page as it opens, but for one that scrolls sideways clear of it. */
  function lookUnderButtons() {
    const floating = all('button', document).filter(
      (each) => each.offsetWidth < 80 && pinnedAround(each) === each,
    )
    const nodes = document.createTreeWalker(part, NodeFilter.SHOW_TEXT)
    for (let node; (node = nodes.nextNode() as Text | null);) {
      const parent = node.parentElement!
      if (!node.data.trim() || parent.closest('svg, option, .chips, .strip, .scroll') || pinnedAround(parent))
        continue
      if (!parent.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
      for (const line of rangeOf(node).getClientRects())
        for (const button of floating) {
          const { left, top, bottom } = button.getBoundingClientRect()
          if (
            line.right > left + 4 &&
            line.left < innerWidth &&
            line.top < bottom - 8 &&
            line.bottom > top + 8
          )
            faults.add(`"${wordsOf(button)}" lies over "${node.data.trim().slice(0, 16)}"`)
        }
    }
  }

  /** Each control can be scrolled clear of what is pinned, and answers a thumb. */
  function lookAtControls() {
    const controls = all(
      'button, a[href], input:not([type=hidden], [type=file]), select, textarea, summary',
    ).filter(
      (each) => !each.matches(':disabled') && getComputedStyle(each).opacity !== '0' && !pinnedAround(each),
    )
    const belongs = (control: HTMLElement, hit?: Element | null) =>
      control.contains(hit!) ||
      hit?.closest('label')?.control === control ||
      (control.matches('.opens') && hit?.closest('.taps')?.contains(control))
    // One control of each look stands for the others.
    const looks = new Map(
      controls.map((each) => [`${each.tagName} ${each.className} ${each.parentElement!.className}`, each]),
    )
    for (const control of looks.values()) {
      control.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
      const box = control.matches('[type=checkbox], [type=radio]') ? control.closest('label') : undefined
      const { left, top, width, height } = (box ?? control).getBoundingClientRect()
      const [x, y] = [left + width / 2, top + height / 2]
      const answers = (across: number, down: number) =>
        belongs(control, document.elementFromPoint(x + across, y + down))
      if (!answers(0, 0)) {
        const [cover, ...below] = document.elementsFromPoint(x, y)
        if (cover && below.includes(control) && pinnedAround(cover))
          faults.add(`"${wordsOf(control)}" stays covered`)
        continue
      }
      const reach = (across: number, down: number) => {
        let far = 0
        while (far < 22 && answers(across * (far + 1), down * (far + 1))) far++
        return far
      }
      const [wide, high] = [reach(-1, 0) + reach(1, 0) + 1, reach(0, -1) + reach(0, 1) + 1]
      if (Math.min(wide, high) < 40) faults.add(`"${wordsOf(control)}" answers on ${wide} × ${high} px only`)
    }
  }
}
