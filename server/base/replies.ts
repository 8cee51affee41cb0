/** What goes back to the client: an envelope of JSON, compressed when it is large, or a file. */
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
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

export function envelopeOf({ status, msg, stands, twin }: Refusal): Envelope {
  return { status, json: JSON.stringify({ ok: false, msg, stands, twin }) }
}

export function sendOutcome(reply: FastifyReply, outcome: Outcome) {
  if (outcome instanceof File) return sendFile(reply, outcome)
  return sendText(reply.code(outcome.status).type('application/json; charset=utf-8'), outcome.json)
}

/** A shorter reply fits into a few packets, so compressing it would cost more time than it saves. */
const WORTH_COMPRESSING = 4000
/** With a smaller window, each reply takes 60 kB in place of 270 to be compressed, and gets 3 % longer. */
const PACKING = { level: 4, windowBits: 13, memLevel: 6 }
const compress = promisify(gzip)

/** The compressing is done on another thread, so other requests go on meanwhile. */
export function sendText(reply: FastifyReply, text: string | Buffer) {
  if (text.length < WORTH_COMPRESSING) return reply.send(text)
  reply.header('vary', 'accept-encoding')
  const accepted = reply.request.headers['accept-encoding'] ?? ''
  if (!/\bgzip\b(?!; *q=0(\.0*)?(,|$))/.test(accepted)) return reply.send(text)
  return compress(text, PACKING).then((small) => reply.header('content-encoding', 'gzip').send(small))
}

function sendFile(reply: FastifyReply, file: File) {
  // A picture or a recording shows in place; whatever else a user stored is only ever downloaded.
  const shown = /^(image\/(png|jpeg|gif|webp)|(audio|video)\/[\w.-]+|application\/pdf)$/.test(file.type)
  const bytes = Buffer.from(file.bytes)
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
  const last = Math.min(Number(range?.[2] || Infinity), bytes.length - 1)
  if (!range || first > last)
    return /^(text\/|application\/json)/.test(file.type) ? sendText(reply, bytes) : reply.send(bytes)
  return reply
    .code(206)
    .header('content-range', `bytes ${first}-${last}/${bytes.length}`)
    .send(bytes.subarray(first, last + 1))
}
