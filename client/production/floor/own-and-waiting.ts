/** The two lists under a worker's form: their own records of the day, and those that wait for a manager. */
import { opened } from '../../shell/routing/openings'
import type { Reply } from '../../../api/contract'
import { html, card, failed, loading, type View } from '../../kit/page'
import { rows } from '../../kit/records'
import { newest } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'

interface Section<Row> {
  title: string
  none: string
  draw: (row: Row) => View
  loaded?: (rows: Row[]) => unknown
}

/**
 * The lists load by themselves, so the form above them works whatever becomes of them. They alone are what `redraw` brings up
 * to date.
 */
export function ownAndWaiting<Row>(
  request: (query: string) => Promise<Reply<{ list: Row[] }>>,
  own: Section<Row>,
  waiting: Section<Row>,
) {
  const sections = [section('mine', own), ...(state.role === 'staff' ? [] : [section('pending', waiting)])]

  function section(which: 'mine' | 'pending', { title, none, draw, loaded }: Section<Row>) {
    let content: View = loading()
    async function load() {
      const reply = await newest(which, request(`${which}=1&limit=30`))
      content = reply.ok ? rows(reply.data.list, draw, none) : failed(reply.msg || '加载失败', load)
      if (reply.ok) loaded?.(reply.data.list)
    }
    return {
      load,
      view: () =>
        html`<div class=${which === 'pending' ? 'floor-waiting' : ''}>${card(title, content)}</div>`,
    }
  }

  const load = async () => void (await Promise.all(sections.map(({ load }) => load())))
  opened().reload = load
  void load()
  return () => sections.map(({ view }) => view())
}
