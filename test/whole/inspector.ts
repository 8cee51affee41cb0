/** The part of a walk that runs in the page and tells what looks wrong there. */
import type axe from 'axe-core'

export type Inspector = ReturnType<typeof inspector>

/** The page gets this function as text, so it can use nothing from outside itself. */
export function inspector() {
  const all = (selector: string, within: ParentNode = document) => [
    ...within.querySelectorAll<HTMLElement>(selector),
  ]
  const content = () => document.querySelector<HTMLElement>('#content')!
  const topmost = () => all('dialog[open]').at(-1) ?? content()
  const pause = (ms: number) => new Promise((go) => setTimeout(go, ms))

  /** What has happened since the last look. */
  const opened = new Set([content().dataset.opened])
  const troubles: string[] = []

  new MutationObserver((changes) => {
    for (const { oldValue } of changes) opened.add(oldValue ?? undefined)
    opened.add(content().dataset.opened)
  }).observe(content(), { attributeFilter: ['data-opened'], attributeOldValue: true })

  let requests = 0
  async function counted<T>(work: Promise<T>) {
    requests++
    try {
      return await work
    } finally {
      requests--
    }
  }
  const send = fetch.bind(window)
  window.fetch = async (address, options) => {
    const response = await counted(send(address, options))
    if (response.status >= 500) troubles.push(`${address} answers ${response.status}`)
    const read = response.json.bind(response)
    response.json = () => counted(read())
    return response
  }

  /** Waits until no request is on its way and nothing says that it is loading. */
  async function settled() {
    const until = performance.now() + 60_000
    for (let calm = 0; calm < 2;) {
      if (performance.now() > until) return void troubles.push('never ends loading')
      await pause(4)
      // A screen that asks something before it draws stays busy under its dialog.
      const isOpening = content().ariaBusy === 'true' && topmost() === content()
      calm = requests || isOpening || document.querySelector('.spinner') ? 0 : calm + 1
    }
  }

  /** What is shown, and what was opened or went wrong since the last look. */
  async function look() {
    await settled()
    const part = topmost()
    const typed = all('input, textarea', part).map((field) => (field as HTMLInputElement).value)
    const text = [part.innerText, ...typed].join(' ')
    const leaks = text.match(
      /.{0,12}(undefined|NaN|\bnull\b|\bfalse\b|Infinity|\[object|Invalid Date).{0,12}/g,
    )
    const isEmpty = !text.trim() && !part.querySelector('img, video, canvas, iframe')
    const isTooWide = [document.documentElement, part].some(
      (box) => box.scrollWidth > Math.min(box.clientWidth, screen.width) + 1,
    )
    const seen = {
      opened: [...opened].filter((name) => name !== undefined),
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

  /** The serious findings of axe-core in the topmost sheet or screen, or in the whole page with its bars. */
  async function barriers(withBars: boolean) {
    for (const animation of document.getAnimations())
      if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run(
      withBars ? document.body : topmost(),
      { preload: false, resultTypes: ['violations'] },
    )
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ id, nodes: [node] }) => {
        const markup = node!.html.replace(/<!--.*?-->|\s+/g, ' ').slice(0, 140)
        return `${id}: ${markup} ${node!.any[0]?.message ?? ''}`
      })
  }

  return { all, content, settled, look, barriers }
}
