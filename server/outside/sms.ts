import { askOperatorGateway } from './operator-gateway'

export function hasSmsGateway() {
  return Boolean(process.env.SMS_GATEWAY)
}

/**
 * The way to every phone. `SMS_GATEWAY` is the address of a service that takes a POST of `{ phone, text, params }`,
 * with `SMS_TOKEN` as its bearer token. A company's own signature and template travel as `sign` and `template`.
 * A message that didn't go out is a refusal that says why.
 */
export function sendSms(
  phone: string,
  text: string,
  params: Record<string, string>,
  own: { sign?: string; template?: string } = {},
) {
  const { SMS_GATEWAY: address, SMS_TOKEN: token } = process.env
  return askOperatorGateway(
    { address, token, missing: '未配置短信网关，短信没有发出', failed: '短信发送失败，请稍后重试' },
    { phone, text, params, ...own },
  )
}
