/**
 * Reaches addresses that users typed. Public hosts are open. Private networks and this machine are closed unless the
 * operator names them in `DEVICE_NETWORKS`, so that no company can look into a shared server's inner hosts.
 */
import { lookup } from 'node:dns/promises'
import { type IncomingMessage, request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'
import { BlockList, isIPv6 } from 'node:net'
import { Refusal, refuse } from '../base/endpoints'
import { CannotStart } from '../base/settings'

const INNER = networks(
  '0.0.0.0/8, 10.0.0.0/8, 100.64.0.0/10, 127.0.0.0/8, 169.254.0.0/16, 172.16.0.0/12, 192.0.0.0/24, 192.168.0.0/16, ' +
    '198.18.0.0/15, 224.0.0.0/3, ::/96, ::ffff:0:0:0/96, 64:ff9b::/96, ' +
    '64:ff9b:1::/48, 2002::/16, fc00::/7, fe80::/10, fec0::/10, ff00::/8',
)

/** The IP address to connect to. Connect to it, not to the name, which may answer differently the second time. */
export async function allowedAddress(host: string): Promise<string> {
  const { address } = await lookup(host.replace(/^\[|\]$/g, '') || '.').catch(() =>
    refuse(`找不到主机 ${host}`),
  )
  const family = familyOf(address)
  if (INNER.check(address, family) && !networks(process.env.DEVICE_NETWORKS ?? '').check(address, family))
    refuse(`服务器不允许访问内网地址 ${host}，请联系运维人员开放（DEVICE_NETWORKS）`)
  return address
}

interface Asking {
  method?: string
  headers?: Record<string, string>
  body?: string
  /** Milliseconds for the whole exchange. */
  patience?: number
  /** The longest answer in bytes. */
  most?: number
}

/** Like `fetch`, for a typed address. It follows no redirection, and no answer is a refusal that names the host. */
export async function fetchTyped(
  address: string,
  { method = 'GET', headers, body, patience = 5000, most = 5_000_000 }: Asking = {},
): Promise<Response> {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url || !['http:', 'https:'].includes(url.protocol)) refuse('请填写以 http:// 或 https:// 开头的地址')
  const ip = await allowedAddress(url.hostname)
  try {
    const reply = await new Promise<IncomingMessage>((done, failed) => {
      const send = url.protocol === 'https:' ? secureRequest : plainRequest
      const options = { method, hostname: ip, headers: { ...headers, host: url.host }, agent: false }
      send(url, { ...options, signal: AbortSignal.timeout(patience) }, done)
        .on('error', failed)
        .end(body)
    })
    const parts: Buffer[] = []
    let size = 0
    for await (const part of reply as AsyncIterable<Buffer>) {
      if ((size += part.length) > most) refuse(`${url.host} 返回的内容过大`)
      parts.push(part)
    }
    const replied = Object.entries(reply.headers).map(([name, value]): [string, string] => [
      name,
      String(value),
    ])
    return new Response(size ? Buffer.concat(parts) : null, { status: reply.statusCode, headers: replied })
  } catch (error) {
    if (error instanceof Refusal) throw error
    return refuse(`无法连接 ${url.host}`)
  }
}

/** Reads "192.168.0.0/16, 10.1.2.3". */
function networks(text: string) {
  const list = new BlockList()
  for (const network of text.split(/[\s,，]+/).filter(Boolean)) {
    const [address = '', bits = isIPv6(address) ? 128 : 32] = network.split('/')
    list.addSubnet(address, Number(bits || NaN), familyOf(address))
  }
  return list
}

/** A mistake in the setting would otherwise show only when the first device is asked. */
export function checkDeviceNetworks(text = '') {
  try {
    networks(text)
  } catch {
    throw new CannotStart('DEVICE_NETWORKS 格式不正确，例如 192.168.0.0/16, 10.1.2.3')
  }
}

function familyOf(address: string) {
  return isIPv6(address) ? 'ipv6' : 'ipv4'
}
