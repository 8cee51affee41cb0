/** What older versions have left. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'
import { freshDatabase, type Place } from './app'
import { copyToPostgres } from './copy-to-postgres'

/**
 * `older-factory` is a factory's data with work half done everywhere, by the oldest version that can be upgraded.
 * `older-rows` has no story: it holds each list and each JSON column in all forms that the version of 29 December 2026 gave it.
 */
export async function olderData(name = 'older-factory'): Promise<Place> {
  const packed = join(import.meta.dirname, `${name}.db.br`)
  const place = await freshDatabase()
  const folder = place.folder || mkdtempSync(join(tmpdir(), 'factory-older-'))
  writeFileSync(join(folder, 'factory.db'), brotliDecompressSync(readFileSync(packed)))
  if (place.url) {
    await copyToPostgres(folder, place.url)
    rmSync(folder, { recursive: true })
  }
  return place
}
