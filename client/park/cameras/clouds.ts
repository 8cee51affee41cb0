/** 云平台接入: the keys of a camera cloud, and the import of its cameras. */
import { html, nothing } from 'lit-html'
import type { CloudCamera } from '../../../api/park/cameras'
import { type Cloud, CLOUDS } from '../../../api/park/cameras/catalogue'
import { actions, button, callout, card, empty, failed, loading, type View, dotted } from '../../kit/page'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { redraw } from '../../shell/routing/routing'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { dialog } from '../park-screens'

const TIPS = {
  ezviz:
    '注册开发者、创建应用后获取 AppKey 与 SecretKey。配置后可直接导入名下摄像头（支持跨网络、无需公网 IP）。',
  lechange: '控制台创建应用后获取 AppId 与 AppSecret。配置后可直接导入名下摄像头（支持跨网络）。',
}

export async function openClouds() {
  const config = await loaded(apiGet('/park/cam/cloud/config'))
  if (!config) return
  let found: View = nothing

  const choices = Object.entries(CLOUDS).map(([key, { choice }]) => [key as Cloud, choice] as const)
  const choice = form(
    { provider: field.select('云平台', choices, { required: true, value: config.provider }) },
    ({ provider = 'ezviz' }) => {
      // The labels and the account are the provider's own; what was typed stays.
      const typed = keys.edit().now
      keys = keysOf(provider)
      keys.set(typed)
      box.redraw()
    },
  )
  const chosen = () => choice.draft.provider ?? 'ezviz'
  const keysOf = (provider: Cloud) =>
    form({
      appKey: field.text(CLOUDS[provider].key, {
        required: `请填写 ${CLOUDS[provider].key}`,
        value: config.accounts[provider].appKey,
      }),
      appSecret: field.text(CLOUDS[provider].secret, {
        as: 'password',
        hint: config.accounts[provider].configured ? '已配置，如需修改请重新填写' : '请输入',
      }),
    })
  let keys = keysOf(config.provider)

  const saveAccount = () =>
    keys.submit(({ appKey, appSecret }) => {
      const account = config.accounts[chosen()]
      const edit = keys.edit(({ appKey }) => ({ appKey }))
      return saved(apiPost('/park/cam/cloud/config', { provider: chosen(), appSecret, ...edit }), {
        done: '已保存',
        next: () => (account.appKey = appKey),
      })
    })

  async function importCameras() {
    const provider = chosen()
    found = loading('拉取中…')
    box.redraw()
    const reply = await settled(apiGet(`/park/cam/cloud/devices?provider=${provider}`))
    if (!reply.ok) found = failed(reply.msg || '获取失败')
    else if (!reply.data.length) found = empty('云端暂无设备')
    else found = card('云端设备（点击导入）', rows(reply.data.map((camera) => cloudRow(camera, provider))))
    box.redraw()
  }

  const cloudRow = (camera: CloudCamera, provider: Cloud) =>
    row({
      title: camera.name,
      text: dotted(camera.serial, camera.online ? '在线' : '离线', camera.model),
      end: button('导入', () => addFromCloud(camera, provider, () => (box.close(), redraw())), 'small'),
    })

  const box = dialog(
    '☁ 云平台接入',
    () =>
      html`<div class="form cam-cloud">
        ${choice.fields()} ${callout(`在 ${config.accounts[chosen()].console} ${TIPS[chosen()]}`)}
        ${keys.fields()}
        ${actions(button('保存配置', saveAccount, 'main'), button('☁ 从云端导入设备', importCameras))}
        ${found}
      </div>`,
  )
}

function addFromCloud({ serial, name, channel }: CloudCamera, provider: Cloud, next: () => unknown) {
  const request = apiPost('/park/cam/save', {
    name: name.slice(0, 40),
    brand: CLOUDS[provider].brand,
    ip: 'cloud',
    port: 0,
    username: '',
    password: '',
    channel,
    location: '',
    ai_enabled: 0,
    access_type: provider,
    device_serial: serial,
  })
  return saved(request, { done: '已导入', next })
}
