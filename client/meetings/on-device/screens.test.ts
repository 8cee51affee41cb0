/** The screens against a clock that the test turns. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $ } from '../../kit/dom'
import { chatOnScreen, loadChats, CHATS, companyChat, directChat } from '../../messaging/chats/chats'
import { show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage, standIns } from '../../testing/page'
import { MEETING_REMINDERS } from '../../workbench/todos/own-reminders'
import { startCall } from '../chat-calls/start'
import { CALL_LOG, LIVE_LOG } from '../history/logs'
import { SUMMARIES, type Meeting, MEETINGS, remind } from '../video-meetings/meetings'
import { Capture } from './camera'
import { screens } from './screens'

const DEMO = { company: 8 }
const DESK = 'dm_吴晓燕'
/**
 * Turns the fake clock and lets promises settle on the way; it works only after `useFakeTimers`
 * has run.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Runs of blanks become one, so line breaks in the templates don't matter to the expectations.
 */
const text = (selector = 'body') => $(selector)!.textContent.replace(/\s+/g, ' ')

async function tap(name: string) {
  // The last match wins, as the same name can stand on several buttons at once. The aria-label
  // goes before the text, since round buttons show only a sign.
  const named = [...document.querySelectorAll('button')].findLast(
    (each) => (each.ariaLabel ?? each.textContent.trim()) === name,
  )
  // Fails at the step itself; otherwise a missing button would show up only as a puzzling result
  // later.
  if (!named) throw new Error(`no button "${name}"`)
  named.click()
  await pass(0)
}

function type(selector: string, value: string) {
  const field = $<HTMLInputElement>(selector)!
  field.value = value
  // This event doesn't bubble, so it reaches only listeners on the field itself.
  field.dispatchEvent(new Event('input'))
}

/**
 * The default slot begins three minutes after the test clock's 10:00, which is near enough for
 * `remind` to announce it.
 */
function book(more: Partial<Meeting> = {}) {
  const slot = { date: '2026-12-21', time: '10:03', dur: 30 }
  MEETINGS.push({
    ...slot,
    code: '012345',
    title: '排产会',
    mode: 'video',
    members: ['小钱', '小赵'],
    note: '',
    by: '',
    at: '',
    ...more,
  })
  return MEETINGS.at(-1)!
}

/** The browser's recogniser; `hears` is told what the microphone would bring. */
class Recogniser extends EventTarget {
  /**
   * The page creates its own recogniser, so `start` leaves the latest one here for the test to
   * speak through.
   */
  static last: Recogniser
  starts = 0
  start() {
    Recogniser.last = this
    this.starts++
  }
  /**
   * Fires no "end"; a test that needs one sends it with `tell`.
   */
  abort() {}
  tell(type: string, more = {}) {
    this.dispatchEvent(Object.assign(new Event(type), more))
  }
  hears(transcript: string, isFinal = true) {
    this.tell('result', { results: [Object.assign([{ transcript }], { isFinal })] })
  }
}

beforeEach(async () => {
  localStorage.clear()
  openPage({ ...screens, ...standIns({ renderChat: '聊天', vChatList: '消息', vTodo: '待办' }) })
  // Loads the screens' modules while the timers are still real, so that `show` needn't wait for an
  // import under the fake clock.
  await Promise.all(Object.values(screens).map((load) => load()))
  answer({})
  state.user = '老王（厂长）'
  vi.stubGlobal('SpeechRecognition', Recogniser)
  // By default there is no camera or microphone; the camera test queues its streams ahead of this
  // refusal.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new Error('refused'))
  vi.spyOn(navigator, 'vibrate').mockReturnValue(true)
  vi.useFakeTimers({ now: new Date('2026-12-21T10:00') })
})

afterEach(async () => {
  // Leaves the screen while the fake clock still runs, so that what it started is wound up with
  // the timers it was started with.
  await show('vChatList')
  // What waits to be drawn is drawn, as the next test has other timers.
  await pass(1)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// In the steps a number is milliseconds to wait and a string is a button to tap. After them come
// the expected record, the unread count and the chat's last line; 65,000 ms after answering gives
// `dur: 65` and "01:05".
test.each([
  ['nobody answers', [1600, 30_000], { dur: 0, miss: true }, 1, '📵 无人接听（语音通话）'],
  ['the far end declines', [1600, '拒绝'], { dur: 0, miss: true }, 1, '📵 对方已拒绝（语音通话）'],
  [
    'the far end hangs up',
    [1600, '接听', 40_000, '模拟对方挂断', '挂断'],
    { dur: 40 },
    0,
    '📵 对方已挂断（语音通话）',
  ],
  ['the user hangs up at once', [1000, '挂断'], { dur: 0 }, 0, '我：📞 语音通话 00:00'],
  [
    'the floating window ends it',
    [1600, '接听', '最小化', 65_000, '挂断'],
    { dur: 65 },
    0,
    '我：📞 语音通话 01:05',
  ],
])('a simulated call is recorded once when %s', async (_, steps, record, unread, last) => {
  enter(DEMO)
  await loadChats()
  const chat = CHATS.find(({ id }) => id === DESK)!
  // A starting point of zero, so that the expected 1 can come only from the missed call.
  chat.unread = 0
  await show('vCall', DESK, 'voice')
  for (const step of steps) await (typeof step === 'number' ? pass(step) : tap(step))
  // Time for a late timer to add a second record, which the exact comparison of `CALL_LOG` would
  // catch.
  await pass(5000)
  const called = { chatId: DESK, name: '吴晓燕', mode: 'voice', group: false, at: expect.any(String) }
  expect([...CALL_LOG]).toEqual([{ ...called, ...record }])
  expect(chat).toMatchObject({ unread, last })
  // The user is back in the chat, no part of the call is left on the page, and no timer runs on.
  expect([chatOnScreen()?.id, $('.party, .callee, .call-float'), vi.getTimerCount()]).toEqual([DESK, null, 0])
})

test('in a real company a chat of two rings the colleague, and a group goes to the voice rooms', async () => {
  openPage(standIns({ vMeetHome: '多人会议', vChatList: '消息' }))
  enter({ user: 7 })
  // Not awaited, so the dialog can be read and closed whether or not the call has settled.
  void startCall(directChat('小钱', 3).id, 'video')
  // This page has no socket; the roads ring for real.
  expect(text('dialog')).toContain('正在连接通话服务')
  await tap('知道了')
  await startCall(companyChat().id, 'voice')
  expect(text('#content')).toContain('多人会议')
})

test('a camera that does not turn is found in the list of devices, and a failure keeps the present one', async () => {
  // Canvas streams have real tracks, whose `readyState` shows which stream was stopped.
  const streams = [0, 1].map(() => document.createElement('canvas').captureStream())
  const states = () => streams.map((stream) => stream.getTracks()[0]!.readyState)
  const cameras = ['a', 'b'].map((deviceId) => ({ kind: 'videoinput', deviceId }) as MediaDeviceInfo)
  const ask = vi.mocked(navigator.mediaDevices.getUserMedia).mockResolvedValueOnce(streams[0]!)
  // The first look finds one camera, later looks find two, so the two flips take different ways.
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices')
    .mockResolvedValueOnce([cameras[0]!])
    .mockResolvedValue(cameras)
  const capture = new Capture({ facing: 'user', index: 0 }, () => {})
  const flip = () => capture.flip({ rear: '', failed: '' })
  await capture.open(true)
  await flip()
  expect([text('.toast'), states()]).toEqual(['该设备只有一个摄像头', ['live', 'live']])
  // The refusal answers the request by facing side; the second stream answers the one by device.
  // The index goes from 0 to (0 + 1) % 2 = 1, which is camera "b".
  ask.mockRejectedValueOnce(new Error('no such side')).mockResolvedValueOnce(streams[1]!)
  await flip()
  expect(ask).toHaveBeenLastCalledWith({ video: { deviceId: { exact: 'b' } }, audio: true })
  expect(states()).toEqual(['ended', 'live'])
})

// The numbers are tiles and lines of the minutes. In a real company the user's tile and the typed
// message stand alone; the demonstration has the two booked members and three more lines.
test.each([
  ['the demonstration', DEMO, 3, 4],
  ['a real company', {}, 1, 1],
])('%s: who is seen in a meeting, and what gets into its minutes', async (_, company, tiles, lines) => {
  enter(company)
  await show('vMeetRoom', book().code)
  await tap('会议管理')
  await tap('语音识别 · 实时转文字')
  Recogniser.last.tell('error', { error: 'network' })
  await tap('会议管理')
  await tap('会议内聊天')
  type('.say-field input', '明天盘点')
  await tap('发送')
  await pass(7000)
  expect(document.querySelectorAll('.party-tile')).toHaveLength(tiles)
  // Leaving the room also ends the meeting, and its minutes are then first in the list.
  await show('vChatList')
  expect(SUMMARIES[0]!.chat).toHaveLength(lines)
  await pass(2000)
  expect(vi.getTimerCount()).toBe(0)
})

test('recognised speech is recorded once, survives a pause, and is not heard while muted', async () => {
  enter()
  await show('vMeetRoom', book().code)
  await tap('会议管理')
  await tap('语音识别 · 实时转文字')
  const recogniser = Recogniser.last
  // An interim result shows in the bar but must not add to the count checked below.
  recogniser.hears('小赵', false)
  await pass(0)
  expect(text('#asrBar')).toContain('识别中… 我：小赵')
  // The repeated sentence is not counted again, and neither is the one spoken while muted, so the
  // bar says 2.
  for (const words of ['小赵周三提交', '好', '小赵周三提交']) recogniser.hears(words)
  // Silence ends the recogniser although the meeting goes on, so it is started a second time.
  recogniser.tell('error', { error: 'no-speech' })
  recogniser.tell('end')
  await tap('静音')
  recogniser.hears('私下的话')
  await pass(0)
  expect(text('#asrBar')).toContain('已记录 2 条')
  await tap('挂断')
  // After hanging up, an "end" must not start it again: the count stays at 2.
  recogniser.tell('end')
  expect(recogniser.starts).toBe(2)
  await tap('加入待办')
  // The clock stands on Monday 21 December, so "周三" means the 23rd, up to the end of that day.
  expect([...MEETING_REMINDERS]).toMatchObject([
    { owner: '小赵', from: '排产会', due: Date.parse('2026-12-23T23:59:59') },
  ])

  // The same words in a second round of the same meeting must not make a second reminder.
  await show('vMeetRoom', '012345')
  await tap('会议管理')
  await tap('语音识别 · 实时转文字')
  Recogniser.last.hears('小赵周三提交')
  await tap('挂断')
  await tap('加入待办')
  expect([MEETING_REMINDERS.length, text()]).toEqual([1, expect.stringContaining('待办已存在或无可加入项')])
})

test('a meeting that was edited keeps its own minutes, and reminds again when it was moved', async () => {
  enter()
  const [other, meeting] = [book({ code: '999999', title: '别的会', date: '2026-12-01' }), book()]
  // The other meeting is held last, so its minutes come first in the list and taking simply the
  // first would edit the wrong ones.
  for (const { code } of [meeting, other]) {
    await show('vMeetRoom', code)
    await tap('挂断')
    await tap('关闭')
  }
  // The wait lets the previous toast go, so `undefined` means that no new reminder came.
  const reminded = async () => (await pass(2000), remind(), $('.toast')?.textContent)
  expect([await reminded(), await reminded()]).toEqual(['⏰ 会议「排产会」5 分钟内开始', undefined])

  $('.card .buttons :nth-child(3)')!.click()
  type('#meetEdit .field:nth-of-type(1) input', '改名')
  // "10:4" is accepted and stored as "10:04"; the zero duration alone stops the first save, which
  // leaves the meeting wholly unchanged.
  type('#meetEdit .field:nth-of-type(3) input', '10:4')
  type('#meetEdit .field:nth-of-type(4) input', '0')
  await tap('保存')
  await tap('知道了')
  expect(meeting).toMatchObject({ title: '排产会', dur: 30 })
  type('#meetEdit .field:nth-of-type(4) input', '45')
  await tap('保存')
  expect(meeting).toMatchObject({ title: '改名', date: '2026-12-21', time: '10:04', dur: 45 })
  // The start moved from 10:03 to 10:04, so the reminder already given no longer counts.
  expect(await reminded()).toContain('改名')

  $('.card .buttons :nth-child(2)')!.click()
  await tap('✎ 编辑修正')
  type('#meetSum textarea', '改过')
  await tap('保存修改')
  expect(SUMMARIES.map(({ code, txt }) => [code, txt === '改过'])).toEqual([
    ['999999', false],
    ['012345', true],
  ])
})

test('a stream counts from its start, and its replay follows the clock', async () => {
  enter(DEMO)
  await show('vLive')
  await tap('👁 观众视角')
  await tap('点赞')
  // Asked before the start and accepted ten seconds into the stream, so the event lies at second
  // 10. The like given beforehand is not in the stream's figures.
  await tap('申请连麦')
  await tap('关闭观众视角')
  await tap('开始直播')
  await pass(10_000)
  await tap('同意')
  await pass(20_000)
  await tap('结束直播')
  const stream = LIVE_LOG[0]!
  expect(stream).toMatchObject({ title: '未命名直播', dur: 30, danmu: 9, stats: { likes: 0, mic: 1 } })
  expect(stream.dlog).toHaveLength(10)
  // Nine counted lines in 30 seconds make 18 a minute, although the log holds ten.
  expect(text('#liveReport')).toContain('18 条/分钟')

  await show('replayLive', stream.id)
  await tap('2x')
  await tap('连麦 00:10')
  // From second 10, five seconds at double speed lead to 00:20. Nine more would lead to 00:38, but
  // the replay stops at its end, 00:30.
  await pass(5001)
  expect([text('[role=timer]'), $('.danmu')!.children.length]).toEqual(['00:20 / 00:30', 5])
  await pass(9001)
  expect([text('[role=timer]'), text('.live-replay button').trim()]).toEqual(['00:30 / 00:30', '▶'])
  await tap('⤓ 导出数据')
  expect(JSON.parse($<HTMLTextAreaElement>('#rpExport textarea')!.value)).toMatchObject({
    时长秒: 30,
    关键事件: [{ 秒: 10, 类型: '连麦', 对象: '我（观众）' }],
  })
})

test('a real company streams to nobody', async () => {
  enter()
  await show('vLive')
  await tap('开始直播')
  await pass(30_000)
  // No 👁 may stand before the notice. The `u` flag makes the sign one character in the class
  // instead of two halves.
  expect(text('.studio')).toMatch(/^[^👁]*仅在本机运行/u)
  await tap('结束直播')
  expect(LIVE_LOG[0]).toMatchObject({ dur: 30, viewers: 0, danmu: 0, stats: { peak: 0 } })
})
