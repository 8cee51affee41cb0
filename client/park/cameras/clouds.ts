/** 云平台接入: the keys of a camera cloud, and the import of its cameras. */
import type { CloudCamera } from '../../../api/park/cameras'
import { type Cloud, CLOUDS } from '../../../api/park/cameras/catalogue'
import { button, callout, card, empty, failed, loading, type View, dotted } from '../../kit/page'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { redraw } from '../../shell/routing/routing'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { dialog } from '../park-screens'

/**
 * Opens the dialog for a camera cloud's keys and lists the cameras found there for import. The
 * chosen provider, its form and the search result are variables shared by the functions inside
 * `openClouds`, and the dialog draws whatever they hold at that moment. Changing the provider
 * swaps the form, and searching replaces the result. Importing a camera saves it as an ordinary
 * record, then closes the dialog and draws the screen again.
 */
const TIPS = {
  ezviz:
    '注册开发者、创建应用后获取 AppKey 与 SecretKey。配置后可直接导入名下摄像头（支持跨网络、无需公网 IP）。',
  lechange: '控制台创建应用后获取 AppId 与 AppSecret。配置后可直接导入名下摄像头（支持跨网络）。',
}

/**
 * The forms are filled from the loaded accounts, so without them no dialog opens.
 */
export async function openClouds() {
  const config = await loaded(apiGet('/park/cam/cloud/config'))
  if (!config) return
  let found: View

  const choices = Object.entries(CLOUDS).map(([key, { choice }]) => [key as Cloud, choice] as const)
  // The labels and the account are the provider's own; what was typed stays.
  const formOf = (chosen: Cloud) =>
    form(
      {
        provider: field.select('云平台', choices, { required: true, value: chosen }),
        appKey: field.text(CLOUDS[chosen].key, {
          required: `请填写 ${CLOUDS[chosen].key}`,
          value: config.accounts[chosen].appKey,
        }),
        appSecret: field.password(CLOUDS[chosen].secret, {
          hint: config.accounts[chosen].configured ? '已配置，如需修改请重新填写' : '请输入',
        }),
      },
      (draft) => {
        // Runs on changes of the draft, so typing a key or choosing the same cloud must end here.
        // Otherwise each keystroke would build a new form.
        if (!draft.provider || draft.provider === provider) return
        // Must be read before `account` is replaced, since afterwards the old form can't be
        // reached.
        const typed = account.edit().now
        provider = draft.provider
        account = formOf(provider)
        account.set(typed)
      },
    )
  // These two belong together: `account` is always the form made for `provider`, and the callback
  // above replaces both.
  let { provider } = config
  let account = formOf(provider)

  // Each outcome overwrites the loading sign: an error, an empty list or the rows. The request
  // uses the provider chosen at the time of the click.
  async function importCameras() {
    found = loading('拉取中…')
    const reply = await settled(apiGet(`/park/cam/cloud/devices?provider=${provider}`))
    if (!reply.ok) found = failed(reply.msg || '获取失败')
    else if (!reply.data.length) found = empty('云端暂无设备')
    else found = card('云端设备（点击导入）', rows(reply.data, cloudRow))
  }

  // `box` is declared further down, which works because it is read only once 导入 has been pressed
  // and saved.
  const cloudRow = (camera: CloudCamera) =>
    row({
      title: camera.name,
      text: dotted(camera.serial, camera.online ? '在线' : '离线', camera.model),
      end: button('导入', () => addFromCloud(camera, provider, () => (box.close(), redraw())), 'small'),
    })

  // After saving, the new key is also written into the loaded config, because `formOf` reads it
  // there when the provider is changed again.
  const box = dialog('☁ 云平台接入', () => [
    account.view(
      '保存配置',
      ({ appKey, appSecret }) =>
        saved(
          apiPost('/park/cam/cloud/config', {
            provider,
            appSecret,
            ...account.edit(({ appKey }) => ({ appKey })),
          }),
          { done: '已保存', stays: true, next: () => (config.accounts[provider].appKey = appKey) },
        ),
      {
        laidOut: () => [
          account.fields('provider'),
          callout(`在 ${config.accounts[provider].console} ${TIPS[provider]}`),
          account.fields('appKey', 'appSecret'),
        ],
        beside: button('☁ 从云端导入设备', importCameras),
      },
    ),
    found,
  ])
}

/**
 * The camera is reached through its cloud by serial number, so address, port and login hold mere
 * fillers. Setting `access_type` to the provider is what later makes the big view ask for a live
 * address. Names are cut to 40 characters, and motion detection starts switched off.
 */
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
