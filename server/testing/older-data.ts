/** What older versions have left. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { brotliCompressSync, brotliDecompressSync } from 'node:zlib'
import { openDatabase } from '../base/database'
import { upgradeCompanies } from '../base/upgrades'
import { tables, upgrades } from '../subsystems'
import { freshDatabase, type Place } from './app'
import { copyToPostgres } from './copy-to-postgres'

/**
 * `older-factory` is a factory's data with work half done everywhere, by the oldest version that can be upgraded.
 * `older-rows` has no story: it holds each list and each column of JSON in all forms that later versions gave them.
 */
export const OLDER = ['older-factory', 'older-rows'] as const
type Older = (typeof OLDER)[number]

const fileOf = (name: Older) => join(import.meta.dirname, `${name}.db.br`)

export async function olderData(name: Older = 'older-factory'): Promise<Place> {
  const place = await freshDatabase()
  const folder = place.folder || mkdtempSync(join(tmpdir(), 'factory-older-'))
  writeFileSync(join(folder, 'factory.db'), brotliDecompressSync(readFileSync(fileOf(name))))
  if (place.url) {
    await copyToPostgres(folder, place.url)
    rmSync(folder, { recursive: true })
  }
  return place
}

/** The same in today's form, without the rows that today's version adds at its start. */
export async function upgradedData(name: Older): Promise<Place> {
  const place = await olderData(name)
  const database = await openDatabase(place)
  await database.migrate(tables)
  await upgradeCompanies(database, upgrades)
  await database.close()
  return place
}

/** Makes the database in that folder what the tests find under that name. */
export const pack = (folder: string, name: Older) =>
  writeFileSync(fileOf(name), brotliCompressSync(readFileSync(join(folder, 'factory.db'))))
