/** Queries ask the tables of states what a state means, so that a new one is missing nowhere. */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { RELEASE_STATES } from '../api/messaging/states'
import { REPORT_STATES } from '../api/production/states'
import { statesWith } from '../api/states'
import { chatsTables } from './messaging/chats'
import { reportTables } from './production/floor/reports'

test('no query names a state itself', () => {
  // Steps that ran once for older data know the states of their day.
  const files = readdirSync('server', { encoding: 'utf8', recursive: true }).filter(
    (file) => file.endsWith('.ts') && !/\.test\.ts$|\/old-/.test(file),
  )
  // Without this floor, a wrong folder or filter would leave few or no files, and the empty result
  // expected at the end would prove nothing.
  expect(files.length).toBeGreaterThan(500)
  const named = files.flatMap((file) => {
    // Reads templates tagged `sql` or `json`, with or without a type argument. The match stops at
    // the next backtick, so a template nested inside cuts it short.
    const queries = readFileSync(`server/${file}`, 'utf8').matchAll(/\b(?:sql|json)(?:<[^`]*>)?`([^`]*)`/g)
    return [...queries].flatMap(([, text = '']) => {
      // Only a quoted value counts: `r.status in ('a', 'b')` gives `status in ('a'`, while `status
      // = ${state}` gives nothing. The underscore in `old_status` is a word character, so `\b`
      // keeps that column out.
      const names = text.match(/\b(st|status)\s*(=|<>|!=|(not )?in)\s*\(?'[^']+'/gi) ?? []
      return names.map((name) => `${file}: ${name}`)
    })
  })
  expect(named).toEqual([])
})

test('nothing compares with a state that waits by its name', () => {
  // Looks at strict comparisons in code, where the quoted state begins with 待.
  const named = ['api', 'client', 'server'].flatMap((side) =>
    readdirSync(side, { encoding: 'utf8', recursive: true })
      // The demonstration's invented rows have states of their own.
      .filter((file) => file.endsWith('.ts') && !/\.test\.ts$|\/old-|\/demo/.test(file))
      .flatMap((file) =>
        [...readFileSync(`${side}/${file}`, 'utf8').matchAll(/\b(st|status) [!=]== '待[^']*'/g)].map(
          ([text]) => `${side}/${file}: ${text}`,
        ),
      ),
  )
  expect(named, 'Ask the table in `states.ts` what the state means').toEqual([])
})

test.each([
  ['prod_reports_that_wait', reportTables, statesWith(REPORT_STATES, 'waiting')],
  ['release_requests_that_wait', chatsTables, statesWith(RELEASE_STATES, 'waiting')],
])('the index %s holds every state that waits', (index, steps, states) => {
  // A later step may create the index anew with other states, so the last one that creates it
  // counts. If none does, `newest` is undefined and the check below fails.
  const newest = steps.findLast((step) => step.includes(`create index ${index}`))
  // Compares text, so the step must list the states in the order of `statesWith`, parted by a
  // comma and a space: `in ('a', 'b')`.
  expect(newest).toContain(`in (${states.map((state) => `'${state}'`).join(', ')})`)
})
