/** The company with a busy year, or several. With `YEAR` set to a folder, it is kept there for the next run. */
import { cpSync, existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fillYears } from '../fillers/year'
import { prepare } from '../harness'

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
