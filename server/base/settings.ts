import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export interface Settings {
  port: number
  host: string
  /** The folder of the embedded database, and of what the first start makes up. */
  folder: string
  /** Empty: the embedded database; `postgres://…`: that server. */
  databaseUrl: string
  /** Where the client finds the back end, when that isn't the page's own origin. */
  backendOrigin: string
  /** Empty: the first start makes one up and keeps it in the folder. */
  demoPassword: string
  /** Enciphers stored secrets. Empty: the first start makes one up and keeps it in the folder. */
  secretKey: string
}

export function readSettings(environment: NodeJS.ProcessEnv): Settings {
  return {
    port: Number(environment.PORT || 8080),
    host: environment.HOST || '127.0.0.1',
    folder: environment.DATA_DIR || './data',
    databaseUrl: environment.DATABASE_URL || '',
    backendOrigin: environment.BACKEND_ORIGIN || '',
    demoPassword: environment.DEMO_PASSWORD || '',
    secretKey: environment.SECRET_KEY || '',
  }
}

/** For a setting that the operator left out: the first start makes it up and keeps it in a file of the data folder. */
export function madeUpOnce(folder: string, name: string, makeUp: () => string) {
  const file = join(folder, name)
  try {
    return readFileSync(file, 'utf8').trim()
  } catch {
    const value = makeUp()
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, `${value}\n`, { mode: 0o600 })
    return value
  }
}
