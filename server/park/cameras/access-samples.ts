import type { AccessSamples } from '../../testing/access'

const camera = {
  name: '东门',
  brand: 'hikvision',
  access_type: 'direct',
  ip: '192.168.1.64',
  port: 80,
  username: '',
  password: '',
  channel: 1,
  location: '仓库',
  ai_enabled: 0,
  device_serial: '',
}

export const samples: AccessSamples = {
  // Players and images send no session; the key in the address can't be guessed.
  open: ['GET /park/cam/hls/:key/:file', 'GET /park/cam/picture/:key'],
  edits: {
    'POST /park/cam/save': async (call) => ({
      ...(await call('POST /park/cam/save', camera)).data,
      fields: ['name', 'location'],
    }),
  },
}
