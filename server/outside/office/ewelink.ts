/** Single-channel eWeLink switches on the local network, in DIY mode. Tried against a stand-in only. */
import { refuse } from '../../base/endpoints'
import { fetchTyped } from '../addresses'
import { type Driver, jsonOf, NotDone } from './driver'

export const ewelink: Driver = {
  check: hostOf,

  async send({ dev_id }, { fn, value }) {
    // `NotDone` rather than a refusal, because the device hasn't even been asked and mustn't count
    // as offline.
    if (fn !== 'onoff') throw new NotDone('易微联 DIY 模式只支持开和关')
    await ask(dev_id, 'switch', { switch: value ? 'on' : 'off' })
  },

  async read({ dev_id }) {
    const answer = (await ask(dev_id, 'info', {}))?.switch
    // When the reply names no switch state, `on` is left out instead of being told as false.
    return answer ? { on: answer === 'on' } : {}
  },
}

function hostOf(dev_id: string) {
  const [, host, port = 8081] =
    /^([\w.-]+)(?::(\d{1,5}))?$/.exec(dev_id) ?? refuse('请填写设备的局域网 IP，如 192.168.1.50')
  return `${host}:${port}`
}

async function ask(dev_id: string, what: string, data: object) {
  const response = await fetchTyped(`http://${hostOf(dev_id)}/zeroconf/${what}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ deviceid: '', data }),
  })
  const reply = await jsonOf(response, '设备')
  if (reply.error === 0) return reply.data
  throw new NotDone(`设备拒绝了指令（错误 ${Number(reply.error)}）`)
}
