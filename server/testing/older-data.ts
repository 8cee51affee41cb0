/** A factory's data as an older version left it, with work half done everywhere. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'
import { freshDatabase, type Place } from './app'
import { copyToPostgres } from './copy-to-postgres'

const PACKED = join(import.meta.dirname, 'older-factory.db.br')

export async function olderData(): Promise<Place> {
  const place = await freshDatabase()
  const folder = place.folder || mkdtempSync(join(tmpdir(), 'factory-older-'))
  writeFileSync(join(folder, 'factory.db'), brotliDecompressSync(readFileSync(PACKED)))
  if (place.url) {
    await copyToPostgres(folder, place.url)
    rmSync(folder, { recursive: true })
  }
  return place
}
