import { execFileSync } from 'node:child_process'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'

const server = { include: ['server/**/*.test.ts'], globalSetup: 'server/testing/postgres.ts' }

export default defineConfig({
  root: import.meta.dirname,
  test: {
    projects: [
      {
        define: { BACKEND_ORIGIN: '""' },
        test: {
          name: 'client',
          include: ['client/**/*.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium', viewport: { width: 390, height: 844 } }],
          },
        },
      },
      { test: { name: 'server on SQLite', include: server.include, env: { ENGINE: 'sqlite' } } },
      { test: { name: 'server on PostgreSQL', ...server, env: { ENGINE: 'postgres' } } },
      {
        test: {
          name: 'roads',
          include: ['test/**/*.test.ts'],
          globalSetup: 'server/testing/postgres.ts',
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
})

function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  for (const name of names) {
    try {
      return execFileSync('which', [name], { encoding: 'utf8' }).trim()
    } catch {
      // The next name may be there.
    }
  }
  return undefined
}
