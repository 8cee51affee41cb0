/** Real calls between browsers with fake cameras and microphones, on two back ends that share a PostgreSQL. */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, expect, test } from 'vitest'
import { openDatabase } from '../../server/base/database'
import { newDatabase } from '../../server/testing/postgres-database'
import { openHouse, openTab, OTHER_COMPANY, PASSWORD, type PHONES, press, sees, signIn } from '../browser'

/**
 * `device` fills these inside the page, so they exist only in pages that it has prepared, and a
 * page that navigates loses them.
 */
declare global {
  interface Window {
    tracks: MediaStreamTrack[]
    connections: RTCPeerConnection[]
    /** Stands between the page and each capture, as the question for the permission does. */
    permission?: Promise<void>
    /**
     * Settles the promise in `permission`. It is there only once `holdPermission` has run.
     */
    answer(): void
  }
}

const database = await newDatabase()
afterAll(() => database.drop())
const extras = {
  settings: { DATABASE_URL: database.url, SECRET_KEY: 'shared-by-both-back-ends' },
  flags: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--allow-loopback-in-peer-connection',
  ],
}
/**
 * The second back end starts only when the first is up, so the two don't set out on the new
 * database at the same moment.
 */
const [first, second] = [await openHouse(extras), await openHouse(extras)]

const pages: Page[] = []
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test starts with none. Closing
  // the contexts also ends calls that a failed test has left open, which could otherwise make a
  // user busy in the next one.
  for (const page of pages.splice(0)) await page.context().close()
})

/** A signed-in device that can be called, and that remembers each track and connection of its page. */
async function device(
  house: typeof first,
  who: keyof typeof PHONES | ((page: Page) => Promise<void>),
  size?: 'desktop',
) {
  const page = await house.open({ size })
  // Noted before the sign-in, so that the page is closed even when the sign-in fails.
  pages.push(page)
  // The page is already loaded, so these replacements take effect for calls made from here on and
  // last until the next navigation.
  await page.evaluate(() => {
    Object.assign(window, { tracks: [], connections: [] })
    const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      // While nothing is held this is undefined and the capture goes straight on. A rejected
      // promise makes the capture fail as a refusal would.
      await window.permission
      const stream = await capture(wanted)
      window.tracks.push(...stream.getTracks())
      return stream
    }
    // The name after `extends` is read before the assignment, so it still means the browser's own
    // class.
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(settings?: RTCConfiguration) {
        super(settings)
        window.connections.push(this)
      }
    }
  })
  // Listening starts before the sign-in, or the first frame could be missed. Waiting for that
  // frame shows that the socket works both ways, without which a call to this device might find
  // nobody.
  const ready = new Promise((go) => page.on('websocket', (socket) => socket.on('framereceived', go)))
  await (typeof who === 'string' ? signIn(page, who, OTHER_COMPANY) : who(page))
  await ready
  return page
}

async function ring(page: Page, name: string, kind: '语音' | '视频') {
  // After a call the page still shows the chat, so a second call to the same person skips the way
  // through the messages.
  if (!(await page.locator('.chat h1', { hasText: name }).count())) {
    await openTab(page, '消息')
    await press(page, '同事聊天')
    await page.locator('.row', { hasText: name }).last().click()
  }
  await press(page, `拨打${kind}通话`)
}

/** The kinds of media of which packets have arrived, for each open connection. */
const arriving = (page: Page) =>
  page.evaluate(async () => {
    const kinds: string[] = []
    for (const connection of window.connections.filter(
      ({ connectionState }) => connectionState === 'connected',
    )) {
      // Each incoming stream adds its kind once, so a video call gives "audio video" and a room of
      // four gives "audio audio audio". Closed connections from an earlier stay don't count.
      for (const report of (await connection.getStats()).values())
        if (report.type === 'inbound-rtp' && report.packetsReceived > 5) kinds.push(report.kind)
    }
    return kinds.sort().join(' ')
  })

/**
 * `tracks` is the number captured since the page was prepared, not the number now running, because
 * ended tracks stay in the list. A page that never used its microphone or camera passes with 0.
 */
async function allStopped(page: Page, tracks: number) {
  const running = () =>
    page.evaluate(() => ({
      tracks: window.tracks.map(({ readyState }) => readyState),
      open: window.connections.filter(({ connectionState }) => connectionState !== 'closed').length,
      left: document.querySelectorAll('audio, #vcPanel').length,
    }))
  await expect.poll(running).toEqual({ tracks: Array(tracks).fill('ended'), open: 0, left: 0 })
}

/** The user is asked for the permission from now on, and answers when the returned function is called. */
async function holdPermission(page: Page) {
  // Without `void` the arrow would return the promise, and `evaluate` would wait for an answer
  // that can only come after it returns.
  await page.evaluate(() => void (window.permission = new Promise((go) => (window.answer = go))))
  return () => page.evaluate(() => window.answer())
}

test('a video call flows both ways, a third caller is told "busy", and hanging up stops everything', async () => {
  const [caller, phone, desk, third] = await Promise.all([
    device(first, 'admin'),
    device(second, 'manager'),
    device(first, 'manager', 'desktop'),
    device(second, 'staff'),
  ])
  await ring(caller, '陈国梁', '视频')
  await sees(desk, '邀请你视频通话…')
  // The offer arrives while the callee is still asked for the camera.
  const allow = await holdPermission(phone)
  await press(phone, '接听')
  // Both the phone and the desk belong to the called user. Answering on one has to end the ringing
  // on the other, which never opened a track.
  await allStopped(desk, 0)
  // By now the caller has found all of its network candidates, so those sent ahead must be kept
  // until the callee has a connection to give them to.
  await caller.waitForFunction(() => window.connections[0]?.iceGatheringState === 'complete')
  await allow()
  for (const page of [caller, phone]) {
    await expect.poll(() => arriving(page)).toBe('audio video')
    await page.waitForFunction(() => document.querySelector<HTMLVideoElement>('video.far')!.currentTime > 0.5)
  }

  await ring(third, '陈国梁', '语音')
  await sees(third, '对方正在通话中')
  await allStopped(desk, 0)
  const muteButton = () => caller.getByRole('button', { name: '静音' }).boundingBox()
  const before = await muteButton()
  await press(caller, '静音')
  // Muting must not move the button under the user's finger.
  expect(await muteButton()).toEqual(before)
  await press(caller, '摄像头')
  await press(caller, '翻转')
  await expect
    .poll(() =>
      caller.evaluate(() => window.tracks.map((each) => `${each.kind} ${each.readyState} ${each.enabled}`)),
    )
    .toEqual(['audio live false', 'video ended false', 'video live false'])
  expect(await arriving(phone)).toBe('audio video')

  await press(phone, '挂断')
  await sees(caller, '对方已挂断')
  // The microphone and two cameras for the caller, who turned the camera round; the microphone and
  // one camera for the phone.
  await allStopped(caller, 3)
  await allStopped(phone, 2)
  expect(await caller.textContent('.chat h1')).toBe('陈国梁')
})

test('a call that is declined, given up, refused its microphone or left with the page leaves nothing running', async () => {
  const [caller, callee] = await Promise.all([device(first, 'admin'), device(second, 'staff')])
  await ring(caller, '李小满', '语音')
  await press(callee, '拒绝')
  await sees(caller, '对方已拒绝')

  const allow = await holdPermission(callee)
  await ring(caller, '李小满', '语音')
  await press(callee, '接听')
  await caller.waitForFunction(() => window.connections.length === 1)
  await press(caller, '挂断')
  await sees(callee, '对方已挂断')
  await allow()
  // One microphone each, though the caller rang twice: the declined call opened none. The callee's
  // was granted only after the hang-up and has to be stopped as soon as it comes.
  await allStopped(callee, 1)
  await allStopped(caller, 1)

  // `permission` keeps the rejected promise, so the capture fails. The empty handler only stops
  // the page from reporting an unhandled rejection.
  await callee.evaluate(() => void (window.permission = Promise.reject(new Error('denied'))).catch(() => {}))
  await ring(caller, '李小满', '语音')
  await press(callee, '接听')
  await sees(callee, '无法访问麦克风，请允许权限')
  await caller.waitForSelector('#vcPanel', { state: 'detached' })

  await ring(caller, '李小满', '语音')
  await sees(callee, '邀请你语音通话…')
  await caller.goto('about:blank')
  await allStopped(callee, 1)
})

test('four talk in a room, which one leaves and joins again', async () => {
  const [host, ...others] = await Promise.all([
    device(first, 'admin'),
    device(second, 'manager'),
    device(first, 'staff'),
  ])
  const records = await openDatabase({ url: database.url, folder: '' })
  await records.change(async ({ sql }) => {
    // The new user takes over the password stored for user 1, which is why the form below accepts
    // `PASSWORD`.
    await sql`insert into users (id, phone, password, own_password, created_at)
      select 44, '13900000044', password, 1, created_at from users where id = 1`
    await sql`insert into members (company, user_id, name, role) values (9, 44, '周四', 'staff')`
  })
  await records.close()
  const fourth = await device(second, async (page) => {
    await page.fill('#u', '13900000044')
    await page.fill('#p', PASSWORD)
    await page.click('#loginBtn')
  })
  const all = [host, ...others, fourth]
  const enter = async (page: Page) => {
    await openTab(page, '消息')
    await press(page, '多人会议')
  }
  await enter(host)
  await press(host, '发起新会议')
  const code = (await host.textContent('.kpi strong'))!
  const join = async (page: Page) => {
    // The blank in front and the small letters are deliberate: a code typed like this must still
    // find the room.
    await page.getByLabel('房间号').fill(` ${code.toLowerCase()}`)
    await press(page, '加入')
  }
  // The three join at the same time, so their connections to one another are set up while others
  // are still arriving.
  await Promise.all(all.slice(1).map((page) => enter(page).then(() => join(page))))
  const allHear = async () => {
    for (const page of all) await expect.poll(() => arriving(page)).toBe('audio audio audio')
    await sees(host, '4 人在会')
  }
  await allHear()

  await press(fourth, '退出')
  await allStopped(fourth, 1)
  await sees(host, '3 人在会')
  // Leaving the room leads back to the form with the room number, so no `enter` is needed.
  await join(fourth)
  await allHear()

  // Three ways out without the button for it: the arrow on the screen, another tab and the
  // browser's Back. Each must give the microphone back and take the person off the list that the
  // fourth still sees.
  await host.click('.back')
  await openTab(others[0]!, '我的')
  await others[1]!.goBack()
  for (const page of all.slice(0, 3)) await allStopped(page, 1)
  await sees(fourth, '1 人在会')
})
