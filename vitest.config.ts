import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findChromium } from './scripts/chromium.mjs'

const server = { include: ['server/**/*.test.ts'], globalSetup: 'server/testing/postgres.ts' }

export default defineConfig({
  root: import.meta.dirname,
  test: {
    projects: [
      {
        define: { BACKEND_ORIGIN: '""', MAP_ORIGIN: '""' },
        // Finds every library before the first test, which would start again for one found later.
        optimizeDeps: { entries: ['client/**/*.ts'] },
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
          globalSetup: ['server/testing/postgres.ts', 'test/build.mjs'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
})
