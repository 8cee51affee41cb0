/*
 * Prepares sample edits for two save endpoints; the asset one first saves a lamp and builds on the
 * data that call answers with.
 */
import type { AccessSamples } from '../../testing/access'

const lamp = { name: '台灯', type: 'light', room: '办公室', protocol: 'demo', dev_id: '' }

export const samples: AccessSamples = {
  forms: ['cn'],
  edits: {
    'POST /home/asset/save': async (call) => ({
      ...(await call('POST /home/device/save', lamp)).data,
      fields: ['vendor', 'sn'],
    }),
    'POST /home/config/save': async () => ({ fields: ['tuya_appkey', 'mqtt_user'] }),
  },
}
