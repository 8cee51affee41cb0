import type { AccessSamples, Call } from '../../testing/access'

const lamp = { name: '台灯', type: 'light', room: '办公室', protocol: 'demo', dev_id: '' }
const addLamp = async (call: Call) => (await call('POST /home/device/save', lamp)).data

export const samples: AccessSamples = {
  forms: ['cn'],
  edits: {
    'POST /home/device/save': addLamp,
    'POST /home/asset/save': async (call) => ({
      ...(await addLamp(call)),
      fields: ['vendor', 'sn'],
    }),
    'POST /home/config/save': async () => ({ fields: ['tuya_appkey', 'mqtt_user'] }),
  },
}
