/** What a user does on any screen, and what they read there. */
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import { openTab } from '../../browser'

type Text = string | RegExp

/** Taps one button or tab after the other. */
export async function tap(page: Page, ...names: Text[]) {
  const content = page.locator('#content')
  for (const name of names)
    await content.getByRole('button', { name }).or(content.getByRole('tab', { name })).first().click()
}

/** Takes the person's device, and finds the way from the workbench. */
export async function go(person: { device(): Promise<Page> }, ...way: Text[]) {
  const page = await person.device()
  // Some screens hide the tabs.
  if (!(await page.locator(':is(#bottom, #side):visible').count())) await page.reload()
  await openTab(page, '工作台')
  await page.locator('.tile', { hasText: '费控中心' }).waitFor()
  await tap(page, ...way)
  return page
}

export const tapInRow = (page: Page, row: Text, name: string) =>
  page.getByRole('row', { name: row }).getByRole('button', { name, exact: true }).click()

/** Taps a button of the sheet that is open. */
export const press = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name }).last().click()

/** Reads the dialog that holds the text, and agrees to it. */
export function agree(page: Page, text: Text) {
  const dialog = page.getByRole('dialog').filter({ hasText: text })
  return dialog
    .getByRole('button', { name: /^(知道了|确定|确认|关闭)$/ })
    .last()
    .click()
}

export async function fill(within: Page | Locator, values: Record<string, string | number>) {
  for (const [label, value] of Object.entries(values)) await within.getByLabel(label).first().fill(`${value}`)
}

/** Picks the choice that holds the text. */
export async function choose(within: Page | Locator, label: string, text: string) {
  const list = within.getByLabel(label).first()
  const choice = await list.locator('option', { hasText: text }).first().textContent()
  await list.selectOption({ label: choice!.trim() })
}

export async function sees(page: Page, ...texts: Text[]) {
  for (const text of texts) await page.getByText(text).first().waitFor()
}

/** Each figure card, fact or table row that begins with the label goes on with the value. */
export async function shows(page: Page, figures: Record<string, string>) {
  const bare = (text: string) => text.replace(/\s+/g, ' ').trim()
  for (const [label, value] of Object.entries(figures)) {
    const places = page.locator('.kpi, .facts > div, tr').filter({ hasText: label })
    const whole = new RegExp(`${escaped(label)}\\s*${escaped(value)}(?![.,]?\\d)`)
    await expect.poll(async () => (await places.allInnerTexts()).map(bare).join(' | ')).toMatch(whole)
  }
}

const escaped = (text: string) => text.replace(/[.*+?()[\]|^$\\]/g, '\\$&').replaceAll(' ', '\\s*')
