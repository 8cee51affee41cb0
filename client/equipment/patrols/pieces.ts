/** What the patrol screens have in common. */
import './patrols.css'
import { html } from 'lit-html'
import type { Position } from '../../../api/hr/assessments'
import type { View } from '../../kit/page'

export const TO_TASKS = ['返回巡检', 'vInspect'] as const

export const note = (text: View) => html`<p class="note">${text}</p>`

/**
 * A simulated position is marked after its address, so nobody takes it for a measured one; without
 * a position the text is 未定位.
 */
export const whereText = (loc?: Position) =>
  loc ? `已定位：${loc.addr}${loc.mock ? '（模拟）' : ''}` : '未定位'
