/*
 * Drives `carryOut` with a fake `sql` that fails every statement, taking the template's text as
 * the error code.
 */
import { expect, test } from 'vitest'
import type { Sql } from './types'
import { carryOut } from './shared'

test('a change that collides starts over, whatever the statements beside it have told', async () => {
  const sql: Sql = async ([code]) => {
    // Makes 25P02 fail second, so `carryOut` has already kept 40001 as its `failure`.
    if (code === '25P02') await new Promise(setImmediate)
    throw Object.assign(new Error('failed'), { code })
  }
  const work = carryOut(
    async ({ sql }) => {
      await Promise.allSettled([sql`40001`, sql`25P02`])
      // `carryOut` drops this error for the kept one, because `collided` accepts 40001.
      throw new Error('refused')
    },
    sql,
    [],
  )
  await expect(work).rejects.toMatchObject({ code: '40001' })
})
