/** Keeps the cameras' pictures on the page fresh. The session travels in the request's header, never in an address. */
import { send } from '../../shell/requests/rest'

/** Cameras that don't answer must leave the browser's six connections some room for everything else. */
const AT_ONCE = 4

/**
 * Loads a still into every `img[data-camera]` that `find` names, now and then at each period, until the answered
 * function is called. A picture that is still on its way isn't asked for again.
 */
export function refreshStills(
  find: () => Iterable<HTMLImageElement>,
  period: number,
  loaded: (image: HTMLImageElement, ok: boolean) => void,
) {
  const ending = new AbortController()
  const waiting = new Set<HTMLImageElement>()
  const loading = new Set<HTMLImageElement>()
  const shown = new Map<HTMLImageElement, string>()

  function tick() {
    for (const image of shown.keys()) if (!image.isConnected) release(image)
    if (document.hidden) return
    for (const image of find()) if (!loading.has(image) && isNearSight(image)) waiting.add(image)
    next()
  }

  function next() {
    for (const image of waiting) {
      if (loading.size >= AT_ONCE || ending.signal.aborted) return
      waiting.delete(image)
      if (image.isConnected) void load(image)
    }
  }

  async function load(image: HTMLImageElement) {
    loading.add(image)
    const picture = await send(
      'GET',
      `/park/cam/snapshot?id=${image.dataset.camera}&t=${Date.now()}`,
      undefined,
      { signal: ending.signal },
    )
      .then((response) => (response.ok ? response.blob() : undefined))
      .catch(() => undefined)
    loading.delete(image)
    if (ending.signal.aborted) return
    if (picture) {
      release(image)
      shown.set(image, (image.src = URL.createObjectURL(picture)))
    }
    loaded(image, picture !== undefined)
    next()
  }

  function release(image: HTMLImageElement) {
    URL.revokeObjectURL(shown.get(image) ?? '')
    shown.delete(image)
  }

  const timer = setInterval(tick, period)
  tick()
  return () => {
    clearInterval(timer)
    ending.abort()
    for (const image of shown.keys()) release(image)
  }
}

function isNearSight(image: HTMLElement) {
  const { top, bottom } = image.getBoundingClientRect()
  return bottom > -innerHeight && top < 2 * innerHeight
}
