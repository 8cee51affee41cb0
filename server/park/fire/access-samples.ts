import type { AccessSamples } from '../../testing/access'

export const samples: AccessSamples = {
  edits: {
    'POST /park/fire/notify/save': async () => ({
      fields: ['dingtalk_url', 'wecom_url'],
      made: (name, count) =>
        name === 'wecom_url'
          ? `https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=${count}`
          : `https://oapi.dingtalk.com/robot/send?access_token=${count}`,
    }),
  },
}
