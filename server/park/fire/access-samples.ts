/*
 * Supplies sample edits for the route that saves fire notification settings, building numbered
 * webhook addresses for both robots from small helper functions.
 */
import type { AccessSamples } from '../../testing/access'

const dingTalk = (token: number) => `https://oapi.dingtalk.com/robot/send?access_token=${token}`
const weCom = (key: number) => `https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=${key}`

export const samples: AccessSamples = {
  edits: {
    'POST /park/fire/notify/save': async () => ({
      fields: ['dingtalk_url', 'wecom_url'],
      values: { dingtalk_url: { 1: dingTalk(1), 8: dingTalk(8) }, wecom_url: { 2: weCom(2), 8: weCom(8) } },
    }),
  },
}
