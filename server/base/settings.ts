/** What whoever runs the system may set, from the environment. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Something that whoever runs the system has to mend before it can start. They read the message alone. */
export class CannotStart extends Error {}

export interface Settings {
  port: number
  host: string
  /** The folder of the embedded database, and of the password and key that the first start generates. */
  folder: string
  /** Empty: the embedded database; `postgres://…`: that server. */
  databaseUrl: string
  /** Where the client finds the back end, when that isn't the page's own origin. */
  backendOrigin: string
  /** Empty: the first start makes one up and keeps it in the folder. */
  demoPassword: string
  /** Enciphers stored secrets. Empty: the first start makes one up and keeps it in the folder. */
  secretKey: string
  /** The megabytes of files and cloud backups that one company may store. */
  fileQuotaMb: number
  /** The id of the company that operates the platform; 0 for none. */
  platformCompany: number
}

export function readSettings(environment: NodeJS.ProcessEnv): Settings {
  const fileQuotaMb = Number(environment.FILE_QUOTA_MB || 10_240)
  if (!(fileQuotaMb > 0)) throw new CannotStart('FILE_QUOTA_MB 必须是大于 0 的数字，例如 10240')
  const platformCompany = Number(environment.PLATFORM_COMPANY || 0)
  if (!Number.isSafeInteger(platformCompany)) throw new CannotStart('PLATFORM_COMPANY 必须是企业的数字编号')
  const port = Number(environment.PORT || 8080)
  if (!Number.isInteger(port) || port < 0 || port > 65_535)
    throw new CannotStart('PORT 必须是 1 到 65535 的端口号，例如 8080')
  return {
    port,
    host: environment.HOST || '127.0.0.1',
    folder: environment.DATA_DIR || './data',
    databaseUrl: checkedDatabaseUrl(environment.DATABASE_URL || ''),
    backendOrigin: environment.BACKEND_ORIGIN || '',
    demoPassword: environment.DEMO_PASSWORD || '',
    secretKey: environment.SECRET_KEY || '',
    fileQuotaMb,
    platformCompany,
  }
}

/** The message never quotes the address, which holds a password. */
function checkedDatabaseUrl(text: string) {
  if (!text || (/^postgres(ql)?:\/\//.test(text) && URL.canParse(text))) return text
  throw new CannotStart(
    'DATABASE_URL 格式不正确，例如 postgres://用户名:密码@localhost/factory（密码中的 @ : / ? # % 要写成 %40 %3A %2F %3F %23 %25）',
  )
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
