/** What goes back to the client: an envelope of JSON, compressed when it is large, or a file. */
import { pipeline, Readable } from 'node:stream'
import { promisify } from 'node:util'
import { createGzip, gzip } from 'node:zlib'
import type { FastifyReply } from 'fastify'
import type { Refusal } from './refusal'

export type Outcome = Envelope | File

export interface Envelope {
  status: number
  json: string
}

/** An answer that is a file rather than an envelope. */
export class File {
  constructor(
    readonly type: string,
    readonly bytes: Uint8Array,
    readonly name = '',
  ) {}
}

/** A file that is another one each time it is asked for, such as a camera's picture. Browsers don't keep it. */
export class LiveFile extends File {}

/** Answers so many bytes from there on. */
export type ReadPiece = (from: number, most: number) => Promise<Uint8Array>

/** A file that is too long to be held for each reader: it is read piece by piece, as somebody takes it. */
export class LongFile {
  constructor(
    readonly type: string,
    readonly size: number,
    readonly read: ReadPiece,
    readonly name = '',
  ) {}
}

/** An envelope that is too long to be held, as the pieces of its JSON. */
export class LongEnvelope {
  constructor(readonly json: AsyncIterable<string>) {}
}

export const PIECE = 1_000_000

/** The bytes from the first to the last, each piece read when the one before has been taken. */
export async function* piecesOf(read: ReadPiece, first: number, last: number) {
  // Pieces begin at the same places for everybody, so that who watches the same video shares them.
  for (let from = first; from <= last; from = (Math.floor(from / PIECE) + 1) * PIECE) {
    const start = Math.floor(from / PIECE) * PIECE
    const piece = await read(start, PIECE)
    yield piece.subarray(from - start, last + 1 - start)
  }
}

export function envelopeOf({ status, msg, stands, twin, note }: Refusal): Envelope {
  // The user has said that it is entered already, so the form closes as if it had been saved.
  const dropped = note && 'known'
  return { status, json: JSON.stringify({ ok: false, msg, stands, twin, dropped }) }
}

export function sendOutcome(reply: FastifyReply, outcome: Outcome | LongFile | LongEnvelope) {
  if (outcome instanceof File || outcome instanceof LongFile) return sendFile(reply, outcome)
  if (outcome instanceof LongEnvelope) return sendPieces(reply, outcome)
  return sendText(reply.code(outcome.status).type('application/json; charset=utf-8'), outcome.json)
}

/** A shorter reply fits into a few packets, so compressing it would cost more time than it saves. */
const WORTH_COMPRESSING = 4000
/** With a smaller window, each reply takes 60 kB in place of 270 to be compressed, and gets 3 % longer. */
const PACKING = { level: 4, windowBits: 13, memLevel: 6 }
const compress = promisify(gzip)

const takesGzip = ({ request }: FastifyReply) =>
  /\bgzip\b(?!; *q=0(\.0*)?(,|$))/.test(request.headers['accept-encoding'] ?? '')

/** The compressing is done on another thread, so other requests go on meanwhile. */
export function sendText(reply: FastifyReply, text: string | Buffer) {
  if (text.length < WORTH_COMPRESSING) return reply.send(text)
  reply.header('vary', 'accept-encoding')
  if (!takesGzip(reply)) return reply.send(text)
  return compress(text, PACKING).then((small) => reply.header('content-encoding', 'gzip').send(small))
}

function sendPieces(reply: FastifyReply, { json }: LongEnvelope) {
  reply.type('application/json; charset=utf-8').header('vary', 'accept-encoding')
  const text = Readable.from(json, { highWaterMark: 1 })
  if (!takesGzip(reply)) return reply.send(text)
  // Whoever stops reading ends both streams.
  const small = pipeline(text, createGzip(PACKING), () => {})
  return reply.header('content-encoding', 'gzip').send(small)
}

function sendFile(reply: FastifyReply, file: File | LongFile) {
  // A picture or a recording shows in place; whatever else a user stored is only ever downloaded.
  const shown = /^(image\/(png|jpeg|gif|webp)|(audio|video)\/[\w.-]+|application\/pdf)$/.test(file.type)
  const isLong = file instanceof LongFile
  const size = isLong ? file.size : file.bytes.length
  const part = (first: number, last: number) =>
    isLong
      ? Readable.from(piecesOf(file.read, first, last), { highWaterMark: 1 })
      : Buffer.from(file.bytes).subarray(first, last + 1)
  reply
    .header('accept-ranges', 'bytes')
    .header('cache-control', file instanceof LiveFile ? 'no-store' : 'private, max-age=31536000, immutable')
    .header(
      'content-disposition',
      `${shown ? 'inline' : 'attachment'}; filename*=UTF-8''${encodeURIComponent(file.name || 'file')}`,
    )
    .type(shown ? file.type : 'application/octet-stream')
  // Some phones play a video only if they may ask for it piece by piece.
  const range = /^bytes=(\d+)-(\d*)$/.exec(reply.request.headers.range ?? '')
  const first = Number(range?.[1])
  const last = Math.min(Number(range?.[2] || Infinity), size - 1)
  if (range && first <= last)
    return reply
      .code(206)
      .header('content-range', `bytes ${first}-${last}/${size}`)
      .header('content-length', last + 1 - first)
      .send(part(first, last))
  if (!isLong && /^(text\/|application\/json)/.test(file.type))
    return sendText(reply, Buffer.from(file.bytes))
  return reply.header('content-length', size).send(part(0, size - 1))
}
