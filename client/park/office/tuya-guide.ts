/** 对接涂鸦云: four steps by which a shop owner connects real devices without technical help. */
import './office.css'
import type { Integrations } from '../../../api/park/office'
import { html, actions, button, callout, card, type View, stack } from '../../kit/page'
import { field, form } from '../../kit/form'
import { copyText, safeUrl } from '../../kit/links'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, leaving, screenNow, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { outcomeView, syncTuya, testProtocol, tuyaAuthCode, tuyaSecretHint } from './connecting'
import { row, rows, tag } from '../../kit/records'

/**
 * The first value of each pair is what the form stores as tuya_region; the second is the label
 * that the shop owner reads.
 */
const REGIONS = [
  ['cn', '中国区（cn）— 国内设备选这个'],
  ['us', '美国区（us）'],
  ['eu', '欧洲区（eu）'],
  ['in', '印度区（in）'],
] as const

const QUESTIONS = [
  ['同步出来 0 台？', '多半是跳过了第 3 步。先关联 App 账号，并确认这些设备在 App 里能正常控制。'],
  ['测试报签名错误？', 'Access Secret 复制时多带了空格，请重新复制一次。'],
  ['买什么设备能用？', '认准包装上的「涂鸦」或「智能生活」App 字样。米家设备需要通过 Home Assistant 中转。'],
  ['免费额度够吗？', '一家店几十台设备、每天几百次操作，足够用。'],
]

/**
 * The view that guideFor returns is built from the first reply and kept in guide. When content
 * runs again it gets the same view back, so a half-typed key and the results shown so far are not
 * lost. A later reply is therefore ignored until the screen is opened anew.
 */
export function vTuyaGuide() {
  let guide: (() => View) | undefined
  return service({
    head: { back: backTo('返回店面设备', 'vStoreDev'), title: '🔌 对接涂鸦云', sub: '4 步接入真实设备' },
    load: () => apiGet('/home/config'),
    content: (stored) => (guide ??= guideFor(stored)),
  })
}

function guideFor(stored: Integrations) {
  // Taken before any request starts, so that tuyaSave can ask after its waits whether the owner is
  // still on this screen.
  const stillShown = screenNow()
  const keys = form({
    tuya_appkey: field.text('Access ID', {
      required: '请填 Access ID',
      value: stored.tuya_appkey,
      hint: '粘贴 Access ID / Client ID',
    }),
    tuya_secret: field.password('Access Secret', { hint: tuyaSecretHint(stored, '粘贴 Access Secret') }),
    tuya_region: field.select<string>('数据中心', REGIONS, { required: true, value: stored.tuya_region }),
  })
  // What the QR code step and the last step show beneath their text. The view function below reads
  // both on each run, so a message put here by tell replaces the one before it.
  const boxes: { code?: View; result?: View } = {}
  const tell = (place: keyof typeof boxes, view: View) => (boxes[place] = view)

  // With doTest false the work ends after saving. With true it goes on to the test, the sync and
  // the device list, and the first step that fails ends the chain with its own message.
  async function tuyaSave(doTest: boolean) {
    tell('result', callout('保存中…', 'gray'))
    // Saving has to come first: testProtocol is given just the name of the protocol, not the
    // values of the form.
    const { ok, msg } = await settled(apiPost('/home/config/save', keys.edit()))
    if (!ok || !doTest) return tell('result', outcomeView({ ok, text: ok ? '已保存' : msg || '保存失败' }))
    tell('result', callout('正在连接涂鸦云…', 'gray'))
    const test = await testProtocol('tuya')
    if (!test.ok) return tell('result', outcomeView(test))
    // Kept in a variable because the result of the sync is shown beneath it, not in its place.
    const passed = outcomeView({ ok: true, text: `${test.text}\n连接成功，正在同步设备…` })
    tell('result', passed)
    const sync = await syncTuya((msg) => `同步失败：${msg}`)
    tell('result', [passed, outcomeView(sync)])
    // A failed sync stays on the screen to be read, and an owner who has gone elsewhere meanwhile
    // is not pulled away.
    if (!sync.ok || !stillShown()) return
    // Leaves 1.2 seconds to read the result before the device list opens.
    const timer = setTimeout(() => show('vStoreDev'), 1200)
    // Without this, leaving within that time would still end in a jump to the device list.
    leaving(() => clearTimeout(timer))
  }

  return () => [
    callout(
      '好消息：个人免费，不用营业执照\n涂鸦的云开发项目对个人开放，用手机号就能注册，免费额度够一家店用。只有量产或做自有品牌产品才需要营业执照。',
      'green',
    ),
    step(
      tag(1, 'blue'),
      '注册涂鸦开发者账号',
      '用手机号注册，大约 1 分钟，身份选「开发者」。',
      actions(
        button(`打开 ${stored.tuya_console.replace(/^https?:\/\//, '')} 去注册`, () =>
          openConsole(stored.tuya_console),
        ),
      ),
    ),
    step(
      tag(2, 'blue'),
      '创建「云开发项目」',
      '登录后进入「云开发」，创建云项目，名称随意。',
      html`<b>数据中心：必须选「中国区」</b>`,
      '行业选「智慧商业」或「智慧门店」。',
      callout(
        '建好后，项目概览页会显示两个值：Access ID（也叫 Client ID、AppKey）和 Access Secret（也叫 App Secret）。复制下来，第 4 步要用。',
      ),
    ),
    step(
      tag(3, 'amber'),
      '关联 App 账号（关键一步）',
      '在项目的「设备」里关联 App 账号，用「涂鸦智能生活」App 扫码。云端只读得到已授权账号下的设备，所以店里的设备要先在这个 App 里配好网。',
      callout('跳过了这步，第 4 步「同步设备」会是 0 台。', 'amber'),
      actions(button('📱 生成授权二维码', () => tuyaAuthCode((view) => tell('code', view)))),
      boxes.code,
    ),
    step(
      tag(4, 'green'),
      '填进来，测通，同步',
      '填好后测试连接，通过后自动同步，云端的灯和空调就会出现在设备列表里。',
      keys.view('保存并测试连接', () => tuyaSave(true), {
        beside: button('仅保存', () => keys.submit(() => tuyaSave(false))),
      }),
      boxes.result,
    ),
    card(
      '常见问题',
      rows(QUESTIONS, ([title, text]) => row({ title, text })),
    ),
  ]
}

/**
 * Wraps each part in a div of its own, so that plain sentences, buttons and callouts stand beneath
 * one another.
 */
const step = (number: View, title: string, ...body: View[]) =>
  card([number, ' ', title], stack(...body.map((part) => html`<div>${part}</div>`)))

/** An app's page view may refuse new windows, so the address is copied too. */
function openConsole(address: string) {
  // With noopener the browser returns null even when the window did open, so success can't be read
  // here and the address is copied in either case.
  open(safeUrl(address), '_blank', 'noopener')
  return copyText(address, '链接已复制，可在浏览器打开')
}
