/** The part of a walk that runs in the page and tells what a step has drawn: how soon, and what looks wrong. */
export type Inspector = ReturnType<typeof inspector>
export type Look = Awaited<ReturnType<Inspector['look']>>

/** The page gets this function as text, so it can use nothing from outside itself. */
export function inspector() {
  const all = (selector: string, within: ParentNode = document) => [
    ...within.querySelectorAll<HTMLElement>(selector),
  ]
  const content = () => document.querySelector<HTMLElement>('#content')!
  const sheet = () => all('dialog[open]').at(-1)
  const topmost = () => sheet() ?? content()
  const pause = (ms: number) => new Promise((go) => setTimeout(go, ms))
  const painted = () => new Promise((go) => requestAnimationFrame(() => setTimeout(go)))

  /** What has happened since the last look. */
  const opened = new Set([content()?.dataset.opened])
  const troubles: string[] = []
  /** When the step began. For a link, that is the page's first answer, which brings the session. */
  let since = 0

  new MutationObserver((changes) => {
    for (const { oldValue } of changes) opened.add(oldValue ?? undefined)
    opened.add(content().dataset.opened)
  }).observe(document, { subtree: true, attributeFilter: ['data-opened'], attributeOldValue: true })

  let requests = 0
  function counted<T>(work: Promise<T>) {
    requests++
    return work.finally(() => requests--)
  }
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    const response = await counted(send(address, options))
    since ||= performance.now()
    if (response.status >= 500) troubles.push(`${address} answers ${response.status}`)
    const read = response.json.bind(response)
    response.json = () => counted(read())
    return response
  }

  /** A screen that asks something before it draws stays busy under its dialog. The rest of a long list may follow. */
  const isLoading = () =>
    !content()?.dataset.screen ||
    (content().ariaBusy === 'true' && !sheet()) ||
    all('.spinner:not([data-rest] *)').length > 0

  /** A button may wait for a module before it opens anything. One that waits for the user stays busy for long. */
  const isButtonBusy = () => !sheet() && all('button[aria-busy="true"]', content()).length > 0

  /** Changes whenever another screen, sheet, tab or chip is in sight. */
  const outline = () =>
    [
      content().dataset.screen,
      all('dialog[open]').length,
      ...all('dialog[open] h2, .tab.on, .chip.on').map((each) => each.textContent),
    ].join()

  /** Waits until nothing is on its way any more, and answers when the last of what came was painted. */
  async function settled() {
    const began = performance.now()
    let [drawn, drawnAt] = ['', 0]
    for (let calm = 0; calm < 2; await pause(2)) {
      const waited = performance.now() - began
      if (waited > 60_000) {
        troubles.push('never ends loading')
        break
      }
      if (isLoading()) [drawn, calm] = ['', 0]
      else if (drawn !== outline()) {
        drawn = outline()
        await painted()
        ;[drawnAt, calm] = [performance.now(), 0]
      } else calm = requests || all('[data-rest]').length || (isButtonBusy() && waited < 500) ? 0 : calm + 1
    }
    return drawnAt
  }

  /** Takes a step, and tells what is shown then, and what was opened or went wrong since the last look. */
  async function look(step?: () => void) {
    if (step) since = performance.now()
    step?.()
    const time = (await settled()) - since
    const part = topmost()
    const typed = all('input, textarea', part).map((field) => (field as HTMLInputElement).value)
    const drawn = part.innerText
    const text = [drawn, ...typed].join(' ')
    const leaks = text.match(
      /.{0,12}(undefined|NaN|\bnull\b|\bfalse\b|Infinity|\[object|Invalid Date).{0,12}/g,
    )
    const isEmpty = !text.trim() && !part.querySelector('img, video, canvas, iframe')
    const isTooWide = [document.documentElement, part].some(
      (box) => box.scrollWidth > Math.min(box.clientWidth, innerWidth, screen.width) + 1,
    )
    const seen = {
      opened: [...opened].filter((name) => name !== undefined),
      time,
      /** What the page says by itself, and then with what its fields hold. */
      drawn,
      text,
      /** Amounts, shares and the numbers on figure cards, unless they are zero. */
      figures: [
        ...(text.match(/¥\s?[\d.,]+|[\d.]+%/g) ?? []),
        ...all('.kpi strong', part).map(({ innerText }) => innerText.replace(/\s/g, '')),
      ].filter((figure) => /[1-9]/.test(figure)),
      failures: all('.empty.bad', part).map(({ innerText }) => innerText.replace(/\s+/g, ' ')),
      faults: [
        ...troubles.splice(0),
        ...(leaks ?? []).map((words) => `shows "${words}"`),
        ...(isEmpty ? ['shows nothing'] : []),
        ...(isTooWide ? ['scrolls sideways'] : []),
      ],
    }
    opened.clear()
    return seen
  }

  return { all, content, sheet, settled, look }
}
