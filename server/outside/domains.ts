/**
 * Merchants' own domains. The proxy in front of the back end obtains their certificates when they are first asked for;
 * this adapter only looks whether a name points at the server and whether a valid certificate is served for it.
 */
import { Resolver } from 'node:dns/promises'
import { connect } from 'node:tls'

/** The server's public IPv4 address, and the domain under which the platform itself is served. */
export function domainSettings() {
  return {
    ip: process.env.SHOP_SERVER_IP ?? '',
    ownDomain: (process.env.PLATFORM_DOMAIN ?? '').toLowerCase(),
  }
}

export async function addressesOf(name: string) {
  try {
    return { ips: await new Resolver({ timeout: 3000, tries: 2 }).resolve4(name), msg: '' }
  } catch (error) {
    const isUnknown = ['ENOTFOUND', 'ENODATA'].includes((error as { code: string }).code)
    return { ips: [], msg: isUnknown ? '没有查到解析记录' : '域名查询失败，请稍后再试' }
  }
}

/** The instant at which the name's certificate ends; nothing when no valid one is served. Only our own server is called. */
export function certificateEnd(name: string) {
  return new Promise<number | undefined>((done) => {
    const socket = connect({ host: domainSettings().ip, port: 443, servername: name, timeout: 110_000 })
    const finish = (end?: number) => (socket.destroy(), done(end))
    socket.once('secureConnect', () => finish(Date.parse(socket.getPeerCertificate().valid_to)))
    socket.on('error', () => finish()).once('timeout', () => finish())
  })
}
