/** Tells a public form that is sent again from a new one. */
import type { FastifyReply, FastifyRequest } from 'fastify'
import { newToken } from './caller'

/**
 * The unguessable receipt that a public form carries. Whoever comes back to the form within the hour gets the same one, as
 * their browser has kept what they typed: with the same entries, it is the same sending.
 */
export function receiptFor({ headers }: FastifyRequest, reply: FastifyReply) {
  const receipt = /(?:^|; )receipt=([\w-]{43})(?:;|$)/.exec(headers.cookie ?? '')?.[1] ?? newToken()
  reply.header('set-cookie', `receipt=${receipt}; Max-Age=3600; HttpOnly; SameSite=Lax`)
  return receipt
}
