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
}

export function readSettings(environment: NodeJS.ProcessEnv): Settings {
  return {
    port: Number(environment.PORT || 8080),
    host: environment.HOST || '127.0.0.1',
    folder: environment.DATA_DIR || './data',
    databaseUrl: environment.DATABASE_URL || '',
    backendOrigin: environment.BACKEND_ORIGIN || '',
    demoPassword: environment.DEMO_PASSWORD || '',
  }
}
