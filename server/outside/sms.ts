export function hasSmsGateway() {
  return Boolean(process.env.SMS_GATEWAY)
}

/**
 * The way to every phone. `SMS_GATEWAY` is the address of a service that takes a POST of `{ phone, text, params }`,
 * with `SMS_TOKEN` as its bearer token. Without it, a message appears in this terminal and nowhere else.
 */
export async function sendSms(phone: string, text: string, params: Record<string, string>) {
  const { SMS_GATEWAY: gateway, SMS_TOKEN: token } = process.env
  if (!gateway) return console.log(`📱 ${phone}：${text}（未配置短信网关，仅在此显示）`)
  const response = await fetch(gateway, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: JSON.stringify({ phone, text, params }),
    signal: AbortSignal.timeout(10_000),
  })
  if (!response.ok) throw new Error(`短信网关返回 ${response.status}`)
}
