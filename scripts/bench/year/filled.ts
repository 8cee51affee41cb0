/** The company with a busy year, or several. With `YEAR` set to a folder, it is kept there for the next run. */
import { cpSync, existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { copyToPostgres } from '../../../server/testing/copy-to-postgres'
import { startPostgres } from '../../../server/testing/postgres'
import { fillYears } from '../fillers/year'
import { prepare, serving } from '../harness'

/** A company of that age, in a folder of its own that this run may change. */
export async function filled(folder: string, years: number) {
  const own = join(folder, `${years}`)
  const kept = process.env.YEAR ? join(process.env.YEAR, `${years}`) : own
  if (!existsSync(join(kept, 'factory.db'))) {
    mkdirSync(kept, { recursive: true })
    await prepare(kept, fillYears(years))
  }
  if (kept !== own) cpSync(kept, own, { recursive: true })
  return { folder: own }
}

export const ENGINES = ['SQLite', 'PostgreSQL'] as const

/** Serves a copy of the folder. What people enter stays there, so that each crowd begins with the same day. */
export async function onCopy(
  engine: (typeof ENGINES)[number],
  folder: string,
  use: (port: number, pid: number) => Promise<void>,
) {
  if (engine === 'SQLite') {
    const copy = `${folder}-copy`
    cpSync(folder, copy, { recursive: true })
    await serving({ folder: copy }, use)
    return rmSync(copy, { recursive: true })
  }
  const postgres = await startPostgres()
  try {
    await copyToPostgres(folder, postgres.url)
    await serving({ folder, url: postgres.url }, use)
  } finally {
    await postgres.remove()
  }
}
