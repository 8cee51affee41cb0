/** Signs in at a device that asks for a name and a password: by HTTP digest, or plainly where it knows nothing else. */
import { hash, randomBytes } from 'node:crypto'
import { refuse } from '../base/endpoints'
import { fetchTyped } from './addresses'

interface Account {
  username: string
  password: string
}

/**
 * Asks without the password first and returns any answer but a 401 as it is. After a 401 it sends
 * the same request once more, with an authorization header that fits the challenge; a second 401
 * is a refusal.
 */
export async function fetchSignedIn(
  address: string,
  account: Account,
  asking: NonNullable<Parameters<typeof fetchTyped>[1]> = {},
) {
  const first = await fetchTyped(address, asking)
  if (first.status !== 401) return first
  const { pathname, search } = new URL(address)
  const challenge = first.headers.get('www-authenticate') ?? ''
  const authorization = /digest/i.test(challenge)
    ? digest(challenge, account, asking.method ?? 'GET', pathname + search)
    : `Basic ${Buffer.from(`${account.username}:${account.password}`).toString('base64')}`
  const second = await fetchTyped(address, { ...asking, headers: { ...asking.headers, authorization } })
  return second.status === 401 ? refuse('设备拒绝了账号或密码') : second
}

function digest(challenge: string, { username, password }: Account, method: string, uri: string) {
  const partOf = (name: string) => {
    // Takes realm="a b" and algorithm=MD5 alike. The word boundary keeps nonce from matching
    // within cnonce.
    const [, quoted, bare] = new RegExp(`\\b${name}=(?:"([^"]*)"|([^\\s,]+))`, 'i').exec(challenge) ?? []
    return quoted ?? bare
  }
  const [realm = '', nonce = '', algorithm = 'MD5', opaque] = ['realm', 'nonce', 'algorithm', 'opaque'].map(
    partOf,
  )
  const sum = (...parts: string[]) => hash(/sha-256/i.test(algorithm) ? 'sha256' : 'md5', parts.join(':'))
  const cnonce = randomBytes(8).toString('hex')
  // Without qop the sum has the older, shorter form. The count stays 1, as each call takes a new
  // challenge and answers it once.
  const counted = partOf('qop') ? ['00000001', cnonce, 'auth'] : []
  const response = sum(sum(username, realm, password), nonce, ...counted, sum(method, uri))
  // The device gets opaque back as it came, and the field is left out where none was sent.
  const quoted = Object.entries({ username, realm, nonce, uri, response, opaque })
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}=${JSON.stringify(value)}`)
  const rest = counted.length ? `, qop=auth, nc=00000001, cnonce="${cnonce}"` : ''
  return `Digest ${quoted.join(', ')}, algorithm=${algorithm}${rest}`
}
