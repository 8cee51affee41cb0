/** A company's own HTTP gateway: `POST /devices/{id}/cmd` carries a command, `GET /devices/{id}` asks for the state. */
import { refuse } from '../../base/endpoints'
import { fetchTyped } from '../addresses'
import { type Driver, functionOf, jsonOf, NotDone, readingOf, type Settings } from './driver'

export const gateway: Driver = {
  // `encodeURIComponent` leaves dots as they are, so an id of "." or ".." would be resolved as a
  // step in the path and reach another address.
  check: (dev_id) => /^\.+$/.test(dev_id) && refuse('网关内设备编号格式不正确'),

  async send({ dev_id, codes }, command, settings) {
    const { fn: action, ...rest } = command
    // Pressing the first key on sends `action` "key", `value` true and `key` 0, with `code` taken
    // from `codes.key1`. Without a mapping `code` is undefined, and JSON drops it.
    const response = await ask(settings, dev_id, { action, ...rest, code: codes[functionOf(command)] })
    if (!response.ok) refuse(`网关拒绝了指令（HTTP ${response.status}）`)
    const reply = await jsonOf(response, '网关')
    // An HTTP error above refuses, but here the gateway itself has answered that the command
    // failed, which doesn't make the device offline.
    if (reply.ok !== true)
      throw new NotDone(`网关未执行：${String(reply.msg ?? '没有说明原因').slice(0, 100)}`)
    return readingOf(reply.state)
  },

  async read({ dev_id }, settings) {
    const response = await ask(settings, dev_id)
    // A gateway needn't offer this request.
    if (!response.ok) return undefined
    const reply = await jsonOf(response, '网关')
    return reply.ok === true ? readingOf(reply.state) : refuse('设备离线')
  },
}

/**
 * The presence of a command chooses between the two requests. Without one, `JSON.stringify`
 * returns undefined, so the GET carries no body.
 */
function ask({ http_base, http_token }: Settings, dev_id: string, command?: object) {
  if (!http_base) refuse('未配置 HTTP 网关地址，请先到「接入设置」填写')
  return fetchTyped(
    `${http_base.replace(/\/+$/, '')}/devices/${encodeURIComponent(dev_id)}${command ? '/cmd' : ''}`,
    {
      method: command ? 'POST' : 'GET',
      headers: {
        'content-type': 'application/json',
        ...(http_token && { authorization: `Bearer ${http_token}` }),
      },
      body: JSON.stringify(command),
    },
  )
}
