/*
 * Raises the same alarm twice with an ordinary bar in between, then checks the order of the bars
 * in the page and which one really lies on top.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { alertBar } from '../../kit/alert-bar'
import { showUrgent } from './urgent'

afterEach(() => vi.restoreAllMocks())

test('the gravest alarm stays in sight, with the count of the others, above whatever else comes', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ ok: true, data: { list: [] } }))
  const smoke = { id: 1, title: '🔥 紧急消防告警 · 烟感', content: '喷漆房\n在厂员工 3 人', record: '1' }
  const bars = () => [...document.querySelectorAll('.alert-bar span')].map(({ textContent }) => textContent)
  showUrgent({ ...smoke, others: 0, newest: 1 })
  alertBar('🔔 有 1 个新订单！', '去看 ›', () => {}, { stays: 60_000 })
  showUrgent({ ...smoke, others: 1, newest: 2 })
  // The id is the same, but `newest` 2 exceeds 1, so the bar is built again. Of the content, only
  // the first line shows.
  expect(bars()).toEqual(['🔥 紧急消防告警 · 烟感 · 喷漆房（另有 1 条告警）', '🔔 有 1 个新订单！'])
  const top = document.elementFromPoint(20, 10)
  expect(top?.closest('.alert-bar')?.textContent).toContain('烟感')
})
