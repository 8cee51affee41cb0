/** Archives from outside, whose own figures can't be believed. */
import { unzipSync, zipSync } from 'fflate'

export const isArchive = (bytes: Uint8Array) => bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3

/**
 * The same archive, with sizes that are true. Each entry is unpacked into as much room as the archive claims for it, and
 * what goes beyond is dropped; a reader that unpacks it without a limit then meets nothing larger.
 */
export function withTrueSizes<Bytes extends Uint8Array>(bytes: Bytes) {
  return isArchive(bytes) ? zipSync(unzipSync(bytes), { level: 0 }) : bytes
}
