/*
 * Checks the unit that a company gets from its industry, by writing a company and asking for its
 * unit in the same change. An unknown industry counts as the general one does.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { usualUnit } from './industries'

const app = await shareTestApp()

test.each([
  ['print', '本'],
  ['metal', '件'],
  ['chem', '千克'],
  ['food', '件'],
  ['unheard of', '件'],
])('a company of the industry %s counts its products in %s', async (industry, unit) => {
  await app.database.change(async ({ sql }) => {
    const session = { company: 990 }
    await sql`insert into companies (id, name, short_name, industry, created_at)
      values (${session.company}, '', '', ${industry}, 0)`
    expect(await usualUnit({ sql, session })).toBe(unit)
    // The next case uses the same id, so the row has to go.
    await sql`delete from companies where id = ${session.company}`
  })
})
