/** All that has to hold: formatting, linter, compiler, nothing unused, and every test. Says of what went well only how much it is. */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { install } from './build.mjs'
import { needChromium } from './chromium.mjs'
import { needProgram } from './programs.mjs'

install()
needChromium()
needProgram('ffmpeg')
needProgram('qpdf')
needProgram('pdftoppm', 'poppler-utils')
needProgram('zbarimg', 'zbar-tools')

/**
 * A failed check resolves to false instead of rejecting, so the others still run to their end and
 * report.
 */
const checks = await Promise.all([
  check('Formatting', 'prettier/bin/prettier.cjs', '--check', '.'),
  check('Linter', 'oxlint/bin/oxlint'),
  check('Compiler', 'typescript/bin/tsc', '--noEmit'),
  check('Unused files, exports and dependencies', 'knip/bin/knip.js', '--no-progress'),
])
const tests = await runTests(process.argv.slice(2))

/**
 * Each check counts like one test: three good checks of four and 50 passed tests give "53 passed,
 * 1 failed".
 */
const passed = checks.filter(Boolean).length + tests.passed
const failed = checks.filter((ok) => !ok).length + tests.failed
if (!tests.passed && !tests.failed) console.error('No test ran.')
console.log(`\n${passed} passed, ${failed} failed`)
// Good checks alone don't suffice: if every test was skipped, nothing failed, yet the exit code is
// 1.
process.exit(failed || !tests.passed ? 1 : 0)

async function check(name, program, ...options) {
  const { code, output } = await run('pipe', program, ...options)
  console.log(code ? `✗ ${name}\n${output}` : `✓ ${name}`)
  return !code
}

async function runTests(wanted) {
  const folder = mkdtempSync(join(tmpdir(), 'factory-results-'))
  const file = join(folder, 'results.json')
  try {
    // The default reporter writes to the terminal for people; the counts come from the JSON file,
    // as `inherit` leaves `run` no output to return.
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${file}`]
    const { code } = await run('inherit', 'vitest/vitest.mjs', 'run', ...reporters, ...wanted)
    const results = JSON.parse(readFileSync(file, 'utf8'))
    // A file that couldn't be loaded has failed without a test; so has a run that ended badly after its last one.
    const broken = results.testResults.filter(
      ({ status, assertionResults }) =>
        status === 'failed' && assertionResults.every((test) => test.status !== 'failed'),
    )
    const failed = results.numFailedTests + broken.length
    // A bad exit code adds a failure only where none was counted: 0 becomes 1, but 3 stays 3.
    return { passed: results.numPassedTests, failed: code && !failed ? 1 : failed }
  } catch (error) {
    // A results file that is absent or isn't JSON ends here and counts as one failure.
    console.error(error)
    return { passed: 0, failed: 1 }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

function run(output, program, ...options) {
  return new Promise((done) => {
    const child = spawn(process.execPath, [join('node_modules', program), ...options], {
      stdio: ['ignore', output, output],
    })
    let text = ''
    // With `inherit` both streams are null, so `text` stays empty.
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (part) => (text += part))
    // Waits for `close`, since at `exit` the pipes may still hold output.
    child.once('close', (code) => done({ code, output: text }))
  })
}
