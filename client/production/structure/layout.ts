/** What several screens of routings and lines draw alike. */
import type { Edit } from '../../../api/edits'
import { DISPATCHING } from '../../../api/production/duties'
import { html, button, empty, type View } from '../../kit/page'
import { begunBy } from '../../shell/session/user'
import { drawPage, goBack, to } from '../../shell/routing/routing'
import './structure.css'

export const subheading = (text: string) => html`<h3>${text}</h3>`
export const note = (text: View) => html`<p class="note lines">${text}</p>`
/** Whether the user has changed anything in a form since it was opened. */
export function isTouched(entry: { edit(): Edit<object> }) {
  const { was, now } = entry.edit()
  return Object.keys({ ...was, ...now }).length > 0
}

export const noLines = () =>
  empty('暂无产线', begunBy(DISPATCHING, button('车间产线配置', to('vLineSetup'), 'small main')))

/** For a record that was deleted while the way to it was still on the screen. */
export function drawGone(what: string) {
  drawPage({ back: ['返回', goBack] }, empty(`${what}不存在，可能已被删除`))
}
