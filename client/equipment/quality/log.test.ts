/*
 * Puts a mistyped and a correct batch into the device's log, deletes the mistyped one through its
 * button and the question, and expects the pass rate and the list to follow.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from '../screens'
import { QUALITY_LOG } from './records'

test('a mistyped batch can be deleted, and no longer spoils the pass rate', async () => {
  localStorage.clear()
  openPage(screens)
  enter()
  answer({})
  const record = { product: '台历', oid: '', note: '', date: '2026-12-21', total: 100, fail: 0 }
  QUALITY_LOG.push(
    { ...record, no: 2, batch: 'QC-2', pass: 10 },
    { ...record, no: 1, batch: 'QC-1', pass: 100 },
  )
  QUALITY_LOG.save()
  await show('vQCHome')
  const shown = () => document.querySelector('#content')!.textContent.replace(/\s+/g, '')
  // 10 + 100 good of 200 make 55%.
  expect(shown()).toMatch(/综合合格率55%/)
  // The log is drawn in reverse, so QC-2, pushed first, comes last.
  await page.getByRole('button', { name: '删除' }).last().click()
  await expect.element(page.getByText(/删除该质检记录？\s*QC-2/)).toBeVisible()
  await page.getByRole('button', { name: /确定|确认/ }).click()
  await expect.poll(shown).toMatch(/综合合格率100%.*质检记录（1）QC-1/)
})
