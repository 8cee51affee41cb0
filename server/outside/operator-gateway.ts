/** A service that the operator has set up to reach phones. It takes JSON and answers with a status of 200 to 299. */
import { refuse } from '../base/endpoints'

interface Gateway {
  address?: string
  token?: string
  /** What the user reads while no address is set. */
  missing: string
  /** What the user reads when the service didn't take the message. The operator finds the reason in the log. */
  failed: string
}

export async function askOperatorGateway({ address, token, missing, failed }: Gateway, message: object) {
  if (!address) refuse(missing)
  const outcome = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: JSON.stringify(message),
    signal: AbortSignal.timeout(10_000),
  }).catch(() => undefined)
  await outcome?.body?.cancel()
  if (outcome?.ok) return
  console.error(failed, outcome ? `HTTP ${outcome.status}` : '无法连接')
  refuse(failed)
}
