/**
 * Keeps what today's version stores, so that later ones are held against it: runs the tests that are named, or all of the
 * back end, and adds each new form of a record in their databases to the older rows.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { install } from './build.mjs'

install()
const folder = mkdtempSync(join(tmpdir(), 'factory-rows-'))
try {
  const tests = [
    'node_modules/vitest/vitest.mjs',
    'run',
    '--project',
    'server on SQLite',
    ...process.argv.slice(2),
  ]
  spawnSync(process.execPath, tests, { stdio: 'inherit', env: { ...process.env, KEPT_DATABASES: folder } })
  const { module } = await runnerImport('./server/testing/new-forms.ts')
  const places = await module.keepNewForms(folder)
  console.log(
    places.length ? `Added: ${places.join(', ')}` : 'The older rows have all of these forms already.',
  )
} finally {
  rmSync(folder, { recursive: true })
}
