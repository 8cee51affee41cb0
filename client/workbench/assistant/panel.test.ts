/*
 * Plays whole conversations with the assistant's panel in a browser page. `answer` sets the reply
 * to a request by its method and path, `openPanel` draws the sheet, and a sentence goes in through
 * `ask` or a press on the input field. What is then checked is the last message, the screen drawn
 * or the list of requests that `answer` returned. The messages, the open panel and the session's
 * `state` live in modules that the tests share, so a test must leave them as it found them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { OfficeDevice } from '../../../api/park/office'
import { $ } from '../../kit/dom'
import { drawScreen } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage, refusal } from '../../testing/page'
import { ask } from './ask'
import { messages, panel } from './conversation'
import { openPanel } from './panel'
import type { GoodsCommand } from './understanding/commands'

beforeEach(() => {
  openPage()
  enter()
})
// Closing lets the next `openPanel` build a new sheet, as it returns at once while `panel.close`
// is set. The array is emptied in place because panel.ts draws from that same array, and an empty
// one brings the greeting back.
afterEach(() => {
  panel.close?.()
  messages.length = 0
  vi.unstubAllGlobals()
})

const last = () => messages.at(-1)!.text
/**
 * Elements come in document order, so index 0 is the oldest message's button and `at(-1)` the
 * newest one's. Without a match the list is empty.
 */
const buttons = (name: string) => page.getByRole('button', { name, exact: true }).elements() as HTMLElement[]

test('a confirmation files the command of its own message, once', async () => {
  const sent = answer({
    'GET /ai/goods': [{ sku: 'P1', name: '铜版纸', spec: '', qty: 40, unit: '卷' }],
    'POST /ops/save': null,
  })
  openPanel()
  for (const text of ['领5卷铜版纸', '铜版纸入库7卷', '空调怎么接']) await ask(text)
  const [older, newer] = buttons('确认提交')
  // Turning down the 5卷 message must also spend its 确认提交, and the second click on the 7卷 one must
  // do nothing: four clicks leave one save, with qty 7.
  for (const button of [buttons('不用')[0], older, newer, newer]) button!.click()
  await expect.poll(last).toBe('✅ 已提交入库：铜版纸 7卷，等主管处理')
  expect(sent.filter(([key]) => key === 'POST /ops/save')).toEqual([
    [
      'POST /ops/save',
      { kind: 'in', mat_name: '铜版纸', sku: 'P1', qty: 7, unit: '卷', wh: 'WH-01', note: '' },
    ],
  ])
})

test('whoever has no part in production is led to the forms that they may fill in, and to no locked page', async () => {
  answer({ 'GET /ai/goods': [{ sku: 'P1', name: '铜版纸', spec: '', qty: 40, unit: '卷' }] })
  openPage({
    vWNewDoc: async () => ({
      vWNewDoc: (kind: string, goods?: GoodsCommand) =>
        drawScreen(`新建${kind}单${goods ? ` ${goods.sku} ${goods.qty}` : ''}`),
    }),
    vWorklog: async () => ({ vWorklog: () => drawScreen('工作日志') }),
  })
  Object.assign(state, { role: 'staff', perms: ['wms.view', 'wms.edit'] })
  // Runs after a failed expectation too, so that the staff role can't leak into the tests below.
  onTestFinished(() => void Object.assign(state, { role: 'admin', perms: undefined }))
  openPanel()
  await ask('入库')
  await expect.poll(() => $('#content')!.textContent).toBe('新建入库单')
  // The greeting proposes it.
  await ask('领5卷铜版纸')
  await expect.poll(() => $('#content')!.textContent).toBe('新建出库单 P1 5')
  await ask('工作日志')
  await expect.poll(() => $('#content')!.textContent).toBe('工作日志')
  for (const locked of ['订单', '门禁', '监控']) {
    await ask(locked)
    expect(last()).toContain('没有权限')
  }
  await ask('摄像头怎么接')
  expect(buttons('打开视频监控')).toEqual([])
  await ask('远帆欠多少钱')
  expect(last()).toContain('没有权限')
  // The same question is answered once the finance right is there, so the refusal above hangs on
  // `perms` and not on the wording.
  state.perms = ['fin.view']
  await ask('远帆欠多少钱')
  expect(last()).toContain('应收账款')
})

// The columns are what is said, the unit of the work order and the quantity filed. For an order in
// 万本 a bare 5000 counts single 本, and 5000 / 10000 gives 0.5; in 吨, 1.5 stays 1.5.
test.each([
  ['1.5', '吨', 1.5],
  ['5000', '万本', 0.5],
  ['5000本', '万本', 0.5],
])('a report of %s goes to the user’s own operation of that work order, in %s', async (said, unit, qty) => {
  const op = { id: 1, seq: 1, name: '配料', machine: '—', qty: 2, done: 0, unit }
  const ops = [
    { ...op, isDone: true as const },
    { ...op, id: 2, seq: 2, name: '熔炼', isMine: true as const },
  ]
  const sent = answer({
    'GET /prodreport/list': { list: [] },
    'GET /prodreport/orders': {
      orders: [{ no: 'WO-2201', prod: '铝锭', unit, ops }],
      more: false,
    },
    'POST /prodreport/save': null,
  })
  openPanel()
  await ask(`WO-2201做了${said}`)
  buttons('确认提交').at(-1)!.click()
  await expect.poll(last).toBe(`✅ 已提交报工：WO-2201 · 熔炼 ${qty} ${unit}，等主管确认`)
  expect(sent.at(-1)![1]).toMatchObject({ wo_no: 'WO-2201', op_seq: 2, good_qty: qty })
})

test('devices are picked by type, room and name, and a refused switch is told', async () => {
  const lamp = (id: number, name: string, room: string, on: boolean) =>
    ({ id, name, room, type: 'light', online: true, state: { on, bright: 80 } }) as OfficeDevice
  const sent = answer({
    'GET /home/devices': [lamp(1, '玄关灯', '前台', false), lamp(2, '顶灯', '会议室', true)],
    'POST /home/ctrl': refusal('连不上设备'),
  })
  openPanel()
  // The last sentence is the tricky one: the name 玄关灯 itself holds 关, yet the request is to switch
  // on.
  for (const [text, reply] of [
    ['会议室的灯关了没', '顶灯（会议室）：开着 亮度80%'],
    ['关灯', '找到 2 台，请说全名：\n  · 玄关灯（前台）\n  · 顶灯（会议室）'],
    ['关空调', '没找到这个设备，可以在「智能办公」里先添加。'],
    ['关前台灯', '玄关灯 现在就是关着的，不用操作。'],
    ['开玄关灯', '要打开 玄关灯（前台），确认？'],
  ] as const) {
    await ask(text)
    expect(last()).toBe(reply)
  }
  buttons('确认打开')[0]!.click()
  await expect.poll(last).toBe('操作失败：连不上设备')
  expect(sent.at(-1)).toEqual(['POST /home/ctrl', { id: 1, action: 'on' }])
})

test('what waits for approval agrees with the to-do board', async () => {
  // One claim of 80 and 3 documents worth 20 make the 4 and the ¥100 of the reply. The 2 after
  // them is the `count` of the board's `appr` group.
  const [none, one] = [
    { count: 0, amt: 0 },
    { count: 1, amt: 80 },
  ]
  const documents = { type: 'appr' as const, icon: '', name: '', title: '', sub: '', count: 2, items: [] }
  answer({
    'GET /expense/claims': {
      list: [],
      totals: { 待审批: one, 已通过: none, 已驳回: none },
      documents: { count: 3, amt: 20 },
    },
    'GET /todo/board': { total: 2, groups: [documents] },
  })
  openPanel()
  await ask('今天有多少待审批')
  await expect.poll(last).toBe('当前有 4 笔报销待审批，合计 ¥100。审批中心有 2 张单据待你审批。')
})

/**
 * A `MouseEvent` made without options has button 0, which the field's mousedown handler asks for.
 * It doesn't bubble, so it is dispatched on the field itself.
 */
const mouse = (type: string) => $('#aiText')!.dispatchEvent(new MouseEvent(type))
const tip = () => $('.ai-entry p')!.textContent

test('a long press dictates after what is typed, and sends nothing', async () => {
  answer({})
  class Recogniser extends EventTarget {
    start() {
      this.dispatchEvent(Object.assign(new Event('result'), { results: [[{ transcript: '五卷' }]] }))
    }
    stop() {}
    abort() {
      this.dispatchEvent(new Event('end'))
    }
  }
  vi.stubGlobal('SpeechRecognition', Recogniser)
  openPanel()
  $<HTMLInputElement>('#aiText')!.value = '领纸'
  mouse('mousedown')
  await expect.poll(tip).toContain('正在听')
  mouse('mouseup')
  expect([tip(), $<HTMLInputElement>('#aiText')!.value]).toEqual([
    '✅ 识别完成，确认无误后点 ➤ 发送',
    '领纸 五卷',
  ])
  expect(messages.filter(({ by: r }) => r === 'me')).toEqual([])
})

test('a microphone that is granted after the finger has left is let go at once', async () => {
  answer({})
  vi.stubGlobal('SpeechRecognition', undefined)
  vi.stubGlobal('webkitSpeechRecognition', undefined)
  const { stream } = new AudioContext().createMediaStreamDestination()
  // A promise runs its executor at once, so `grant` is the real resolver before the panel asks for
  // the microphone. Holding it back lets the release come first.
  let grant = () => {}
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(
    new Promise((go) => (grant = () => go(stream))),
  )
  openPanel()
  // The panel restores the draft of its last closing, which here is the text left by the test
  // before.
  $<HTMLInputElement>('#aiText')!.value = ''
  mouse('mousedown')
  await expect.poll(tip).toContain('正在听')
  mouse('mouseup')
  grant()
  await expect.poll(tip).toBe('没录到声音')
  expect(stream.getTracks()[0]!.readyState).toBe('ended')
})
