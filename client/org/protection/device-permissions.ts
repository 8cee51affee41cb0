/** Whether the device lets the system use its camera, microphone, position and notices, and how to allow it. */
import { html, button, callout, notes, toast } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { isNativeApp, tellApp } from '../../shell/platform/native-app'
import { drawPage, here, show } from '../../shell/routing/routing'

/**
 * The `as const` keeps each `kind` as a literal, so `Facility['kind']` is a union of four words
 * and `TESTS` must hold an entry for each. `name` goes to the permissions query and `kind` picks
 * the test; they differ for the microphone, which is `mic` here and `microphone` there.
 */
const FACILITIES = [
  { icon: '📷', title: '摄像头', purpose: '用于扫码加好友、拍照片上传', kind: 'camera', name: 'camera' },
  { icon: '🎙', title: '麦克风', purpose: '用于语音输入、语音转文字', kind: 'mic', name: 'microphone' },
  { icon: '📍', title: '位置信息', purpose: '用于考勤打卡、外勤签到', kind: 'location', name: 'geolocation' },
  {
    icon: '🔔',
    title: '通知',
    purpose: '用于接收审批、消息提醒',
    kind: 'notification',
    name: 'notifications',
  },
] as const
type Facility = (typeof FACILITIES)[number]

/**
 * A facility still to be asked about has no tag, so its row shows the purpose alone.
 */
const ANSWERS = { granted: tag('已授权', 'green'), denied: tag('已拒绝', 'red'), prompt: undefined }

/** What the device says of each facility, by the name that it has there. */
let states: Partial<Record<string, PermissionState>> = {}

/**
 * The page is drawn before the device is asked, so the first drawing shows what `states` already
 * holds: nothing at first, the previous answers on a later visit.
 */
export async function vPermissions() {
  drawPage(() => [
    { back: ['我的', () => show('vMine')], title: '权限管理', sub: '摄像头 · 麦克风 · 位置 · 通知' },
    callout([
      html`<b>怎么授权？</b>`,
      '\n点下面的「检测」按钮，系统会弹出授权窗口，点「允许」即可。\n如果之前误点了「拒绝」，请到 ',
      html`<b>手机设置 → 应用和服务 → 应用管理 → 岚峪 → 权限</b>`,
      ' 里手动打开。',
    ]),
    rows([
      ...FACILITIES.map(facilityRow),
      row({ icon: '⚙️', title: '打开系统权限设置', open: openSettings }),
    ]),
    notes('权限由手机系统管理，App 只会在你使用对应功能时请求', '不会在后台偷偷调用摄像头或录音'),
  ])
  await refreshStates()
}

export async function refreshStates() {
  // `stateOf` turns a failed query into undefined, so one unknown name can't make `Promise.all`
  // reject and lose the other answers.
  const asked = FACILITIES.map(async ({ name }) => [name, await stateOf(name)] as const)
  states = Object.fromEntries(await here(Promise.all(asked)))
}

/** Nothing where the device doesn't tell. */
async function stateOf(name: string) {
  // Browsers reject names they don't support, and some have no `navigator.permissions` at all;
  // both end in the catch.
  try {
    return (await navigator.permissions.query({ name: name as PermissionName })).state
  } catch {
    return undefined
  }
}

function facilityRow({ icon, title, purpose, kind, name }: Facility) {
  // An undefined state counts as `prompt`, which has no tag: a device that doesn't tell looks like
  // one that hasn't asked yet.
  const answer = ANSWERS[states[name] ?? 'prompt']
  return row({
    icon,
    title,
    text: answer ? html`${purpose} · ${answer}` : purpose,
    end: button('检测', () => testFacility(kind), 'small'),
  })
}

/** Asks the device for one facility and says what came of it. */
export async function testFacility(kind: Facility['kind']) {
  await TESTS[kind]()
}

const TESTS: Record<Facility['kind'], () => Promise<void>> = {
  camera: () => testMedia('摄像头', { video: true }),
  mic: () => testMedia('麦克风', { audio: true }),
  location: testLocation,
  notification: testNotices,
}

async function testMedia(title: string, wanted: MediaStreamConstraints) {
  // Missing on plain http addresses.
  if (!navigator.mediaDevices?.getUserMedia) return toast(`当前环境不支持${title}`, false)
  try {
    // This is the real request: the browser asks the user if nothing is decided yet, and opens the
    // device once allowed.
    const stream = await navigator.mediaDevices.getUserMedia(wanted)
    // Without stopping each track the camera or microphone would stay in use after the test.
    for (const track of stream.getTracks()) track.stop()
    toast(`✅ ${title}已授权`)
  } catch (error) {
    toast(`❌ 未授权或被拒绝：${(error as Error).name}`, false)
  }
}

async function testLocation() {
  if (!navigator.geolocation) return toast('当前环境不支持定位', false)
  toast('正在获取位置…')
  // The position comes by callback, so a promise is wrapped around it. Both callbacks call `done`,
  // so a failure or the 12-second timeout ends the wait as well and nothing is thrown.
  await new Promise<void>((done) => {
    navigator.geolocation.getCurrentPosition(
      ({ coords: { accuracy } }) => {
        // The accuracy is in metres: 23.6 is shown as 24m, and a 0 as a dash.
        toast(`✅ 定位已授权（精度 ${accuracy ? `${Math.round(accuracy)}m` : '—'}）`)
        done()
      },
      ({ message }) => {
        toast(`❌ 定位失败：${message}`, false)
        done()
      },
      { enableHighAccuracy: false, timeout: 12_000 },
    )
  })
}

async function testNotices() {
  if (!('Notification' in window)) return toast('当前环境不支持通知', false)
  // After a refusal the browser doesn't ask again, so the user is sent to the settings instead.
  if (Notification.permission === 'denied') return toast('❌ 通知已被拒绝，请到系统设置开启', false)
  try {
    // Permission given earlier skips the request. A prompt closed without an answer leaves
    // `default`, which counts as not granted.
    const granted =
      Notification.permission === 'granted' || (await Notification.requestPermission()) === 'granted'
    toast(granted ? '✅ 通知已授权' : '❌ 未授权通知', granted)
  } catch {
    toast('通知请求失败', false)
  }
}

const BY_HAND = '请手动到：设置 → 应用管理 → 岚峪 → 权限'

/** The app opens its page of the system's settings; a browser has none to open. */
export function openSettings() {
  if (!isNativeApp()) return toast(BY_HAND)
  // Nothing tells here whether the settings opened, so the way by hand is shown in any case.
  tellApp('lanyu://settings')
  toast(`如果没跳转，${BY_HAND}`)
}
