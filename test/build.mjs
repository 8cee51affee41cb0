import { execFileSync } from 'node:child_process'

/** Builds what the roads drive, once for all of them, as it is built for users: apart from the tests' environment. */
export default function build() {
  execFileSync(process.execPath, ['-e', `import('./scripts/build.mjs').then(({ build }) => build())`], {
    env: { ...process.env, NODE_ENV: 'production' },
    stdio: 'inherit',
  })
}
