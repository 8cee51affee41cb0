/** A long list takes a while to reach a new page. Its screen draws the top first, and the rest arrives behind that. */
import { html, nothing } from 'lit-html'
import type { Reply } from '../../api/contract'
import { TOP_ROWS } from '../../api/lists'
import { button } from '../kit/buttons'
import { failed, loading, page, type View } from '../kit/page'
import { toast } from '../kit/toast'
import { isLoaded, loadLists, type Mirror, windowOn } from './mirrors'
import { ready } from './ready'
import { c, goBack, here, redraw, redrawInPlace } from './routing'

type Lists = readonly (readonly object[])[]

/** Rows of a list, newest first. `more` tells that older ones are still on their way. */
type Parts<Of extends Lists> = { [At in keyof Of]: { rows: Of[At][number][]; more: boolean } }

/** Stands under the top of a list until the rest is there. */
export const restComing = (more: boolean) => (more ? html`<div data-rest>${loading()}</div>` : nothing)

/** Loads mirrors for a screen that is drawn already. The screen doesn't wait for this: the user may go on at once. */
export function loadBehind(lists: Lists, drawWhole: () => void) {
  async function load() {
    const { ok, msg, data } = await here(loadLists(...lists))
    if (!ok) return c(page({ back: ['返回', goBack] }, failed(msg || '加载失败', redraw)))
    if (data.stale) toast('网络错误，显示的是此前的数据', false)
    drawWhole()
  }
  void load()
}

/**
 * The newest rows of a list that grows for ever, and the button for the others. Once the user has asked for them, the
 * page holds the whole list.
 */
export async function newestOf<Row extends object>(
  list: Mirror<Row>,
): Promise<Reply<{ rows: Row[]; older: View }>> {
  if (isLoaded(list)) {
    const loaded = await loadLists(list)
    return loaded.ok ? { ok: true, data: { rows: list.toReversed(), older: nothing } } : loaded
  }
  const reply = await windowOn(list, { newest: TOP_ROWS })
  if (!reply.ok) return reply
  const { rows, more } = reply.data
  const older = button('查看更早的记录', async () => (await ready([list]), redrawInPlace()))
  return { ok: true, data: { rows, older: more ? older : nothing } }
}

/** As `ready`, for a screen of totals and lists that run newest first. On a new page `draw` is called twice. */
export async function drawNewestFirst<const Of extends Lists, Totals>(
  lists: Of,
  request: Promise<Reply<Totals>>,
  draw: (totals: Totals, ...parts: Parts<Of>) => void,
) {
  const drawParts = (totals: unknown, parts: unknown[]) =>
    draw(totals as Totals, ...(parts as Parts<Of> & unknown[]))
  const whole = () => lists.map((list) => ({ rows: list.toReversed(), more: false }))
  if (lists.every(isLoaded)) {
    const [totals] = await ready(lists, request)
    return drawParts(totals, whole())
  }
  const [totals, ...tops] = await ready(
    [],
    request,
    ...lists.map((list) => windowOn(list as Mirror, { newest: TOP_ROWS })),
  )
  drawParts(totals, tops)
  loadBehind(lists, () => drawParts(totals, whole()))
}
