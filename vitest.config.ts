import { playwright } from '@vitest/browser-playwright'
import { defineConfig, type TestProjectInlineConfiguration } from 'vitest/config'
import { findChromium } from './scripts/chromium.mjs'

const postgres = 'server/testing/postgres.ts'
/** A busy machine is slow, not wrong. */
const patience = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 40_000 } } }
const onOneDay = { execArgv: [`--import=${new URL('test/one-day.mjs', import.meta.url)}`] }
const server = { include: ['server/**/*.test.ts'], ...patience, ...onOneDay }

/** The libraries that the previews of files load. */
const readers = ['dompurify', 'fflate', 'mammoth', '@e965/xlsx', 'pdfjs-dist/legacy/build/pdf{,.worker}.mjs']

const speed = 'client/**/*.speed.test.ts'
/** These read the client's sources, and need no browser. */
const readingSources = ['client/secrets.test.ts', 'client/styles.test.ts', 'client/ways.test.ts']

export default defineConfig({
  root: import.meta.dirname,
  test: {
    projects: [
      inBrowser({ name: 'client', include: ['client/**/*.test.ts'], exclude: [speed, ...readingSources] }),
      // What is timed runs when everything else has ended.
      inBrowser({ name: 'speed', include: [speed], sequence: { groupOrder: 1 } }),
      { test: { name: 'rules', include: ['api/**/*.test.ts', ...readingSources], ...patience, ...onOneDay } },
      { test: { ...server, name: 'server on SQLite', env: { ENGINE: 'sqlite' } } },
      {
        test: { ...server, name: 'server on PostgreSQL', env: { ENGINE: 'postgres' }, globalSetup: postgres },
      },
      {
        test: {
          name: 'roads',
          include: ['test/**/*.test.ts'],
          globalSetup: [postgres, 'test/build.mjs'],
          ...patience,
          ...onOneDay,
          // A road leads several people through many screens.
          testTimeout: 300_000,
        },
      },
    ],
  },
})

function inBrowser(test: TestProjectInlineConfiguration['test']): TestProjectInlineConfiguration {
  return {
    define: {
      BACKEND_ORIGIN: '""',
      MAP_ORIGIN: '""',
      FALLBACK_ADDRESS: '""',
      FALLBACK_COORDINATE: '""',
      OPERATOR_INFO: '{}',
    },
    // Known before the first test, which would start again for a library that is found later.
    optimizeDeps: {
      include: ['lit-html', 'lit-html/*.js', 'lit-html/directives/*.js', 'uqr', 'axe-core', ...readers],
    },
    test: {
      ...test,
      ...patience,
      // All files share one browser's storage, so they take turns and begin with an empty one.
      fileParallelism: false,
      setupFiles: 'client/testing/fresh-device.ts',
      browser: {
        enabled: true,
        headless: true,
        screenshotFailures: false,
        provider: playwright({
          launchOptions: { executablePath: findChromium() },
          contextOptions: { timezoneId: 'Asia/Shanghai' },
        }),
        instances: [{ browser: 'chromium', viewport: { width: 390, height: 844 } }],
      },
    },
  }
}
