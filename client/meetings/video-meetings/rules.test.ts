/*
 * Checks the pure rules behind a meeting: how a chat line is sorted into the minutes, how a phrase
 * becomes a due moment, and how a slot compares with the clock. Nothing is drawn or stored. Where
 * the present matters it is passed in as a fixed moment, so the results don't depend on the day
 * the tests run. Dates are written without a zone and so read as local time on both sides of a
 * comparison.
 */
import { expect, test } from 'vitest'
import { ymdHM } from '../../kit/dates'
import { clockText } from '../../../api/times'
import { parseDue } from './due'
import { minutesRow, smartMinutes } from './minutes'
import { groupOf, looseDate, looseTime, nextQuarter, startsSoon } from './schedule'

// Where several signs meet, these rows fix which one wins: a question beats its due word, and 同意
// beats 明天. The owner follows the order of the name list, not of the sentence, so 小钱 is chosen
// though 小赵 is written first. The empty name must be passed over, since each text contains it.
// Without 号, "12月5" is no date.
test.each([
  ['明天要交吗', 'ask', '明天', '小李'],
  ['同意，明天安排', 'decision', '明天', '小李'],
  ['按计划进行', 'decision', '', '小李'],
  ['下周三核对', 'todo', '下周', '小李'],
  ['3号机需要检修', 'todo', '3号', '小李'],
  ['12 月 5 号出货，周五前备料', 'todo', '12 月 5 号', '小李'],
  ['12月5 开工', 'talk', '', '小李'],
  ['小赵和小钱负责，我周天看', 'todo', '周天', '小钱'],
])('"%s" is a %s, due "%s", for %s', (text, kind, when, owner) => {
  expect(minutesRow('小李', text, ['老王', '', '小钱', '小赵'])).toMatchObject({ kind, when, owner })
})

/**
 * The length is in seconds: 3725 is 62 × 60 + 5, hence 62:05 in the minutes.
 */
const HELD = { title: '排产会', date: '2026-12-21', time: '09:00', code: '012345', dur: 3725 }

test('the minutes of a meeting with a line of each kind', () => {
  const chat = [
    { n: '小钱', m: '纸还有多少？' },
    { n: '我', m: '明天盘点' },
    { n: '小钱', m: '同意' },
    { n: '老王', m: '小钱跟进' },
    { n: '小钱', m: '好' },
  ]
  // The second argument is the user's own name, which takes the place of 我; 老王 therefore gets a
  // heading of his own though he isn't among the members.
  const { text, todos } = smartMinutes(
    { ...HELD, members: ['小钱', '小赵'], files: ['计划.png'], chat },
    '老王',
  )
  expect(todos.map(({ owner }) => owner)).toEqual(['老王', '小钱'])
  // Compared to the letter, so blank lines and wide spaces count. Speakers stand in the order they
  // first spoke, and a to-do without a due word has no 时限.
  expect(text).toBe(`【会议纪要】
一、会议概况
  主题：排产会
  时间：2026-12-21 09:00（实际 62:05）
  参会人：小钱、小赵
  会议号：012345

二、发言记录
  小钱（3 条）
    · [提问]纸还有多少？
    · [决议]同意
    · 好
  老王（2 条）
    · [待办]明天盘点（明天）
    · [待办]小钱跟进

三、会议决议（1 条）
  1. 同意 —— 小钱

四、待办事项（2 条）
  □ 明天盘点
     负责人：老王　时限：明天
  □ 小钱跟进
     负责人：小钱

五、待答疑问题（1 条）
  1. 纸还有多少？ —— 小钱

六、投屏材料
  · 计划.png

—— 纪要由系统自动整理，请核对后使用`)
})

// Without questions their section is left out, so the files are numbered 五 instead of 六. [^]* also
// runs across line breaks.
test('the minutes of a silent meeting say so, and its files move up to the fifth section', () => {
  const { text } = smartMinutes({ ...HELD, members: [], files: ['a.pdf'], chat: [] }, '老王')
  expect(text).toMatch(
    /参会人：—[^]*（本场无文字发言）[^]*暂无明确决议[^]*暂无待办\n\n五、投屏材料\n {2}· a\.pdf/,
  )
})

// 21 December 2026 is a Monday.
test.each([
  ['后天', '2026-12-30', '2027-01-01'],
  ['1月5号', '2026-12-21', '2027-01-05'],
  ['6月30号', '2026-12-21', '2026-06-30'],
  ['6 月 20', '2026-12-21', '2027-06-20'],
  ['5号', '2026-12-24', '2026-12-05'],
  ['5号', '2026-12-26', '2027-01-05'],
  ['31日', '2026-11-21', '2026-12-01'],
  ['周三', '2026-12-23', '2026-12-23'],
  ['周一', '2026-12-23', '2026-12-28'],
  ['周天', '2026-12-23', '2026-12-27'],
  ['下周五', '2026-12-23', '2027-01-01'],
  ['本周', '2026-12-27', '2026-12-27'],
  ['下周', '2026-12-21', '2027-01-03'],
  ['月底', '2028-02-03', '2028-02-29'],
  ['月初', '2026-12-21', '2026-12-05'],
  ['年底', '2026-12-21', null],
  ['', '2026-12-21', null],
])('"%s", said on %s, is due on %s', (phrase, today, due) => {
  // A null stays null, and other days end at 23:59:59. On the 24th, 5号 still means the 5th just
  // gone, but on the 26th the next month's. The 31st of November runs over into 1 December.
  expect(parseDue(phrase, new Date(`${today}T10:00`))).toBe(due && Date.parse(`${due}T23:59:59`))
})

// Both ends of a slot are tried: 09:30 plus 30 minutes has ended at 10:00 sharp, while a length of
// 0 counts as 30, so 09:31 runs until 10:01. Impossible dates end up under 已结束.
test.each([
  ['2026-12-21', '10:06', 30, '📅 今天', false],
  ['2026-12-21', '10:05', 30, '📅 今天', true],
  ['2026-12-21', '10:00', 30, '🔴 进行中', true],
  ['2026-12-21', '09:59', 30, '🔴 进行中', false],
  ['2026-12-21', '09:31', 0, '🔴 进行中', false],
  ['2026-12-21', '09:30', 30, '✅ 已结束', false],
  ['2026-12-22', '00:00', 30, '🌤 明天', false],
  ['2026-12-23', '00:00', 30, '🗓 之后', false],
  ['2026-13-40', '10:00', 30, '✅ 已结束', false],
  ['2027-02-30', '10:00', 30, '✅ 已结束', false],
  ['2026-12-23', '下午', 30, '✅ 已结束', false],
])(
  'at 10:00 on the 21st, %s %s for %i minutes stands under %s; reminded: %s',
  (date, time, dur, group, soon) => {
    const now = Date.parse('2026-12-21T10:00')
    expect([groupOf({ date, time, dur }, now), startsSoon({ date, time, dur }, now)]).toEqual([group, soon])
  },
)

// Minutes are rounded up and seconds ignored, so 10:30:59 stays at 10:30. From 23:50 the result is
// minute 60, which carries into the next hour, day and year.
test.each([
  ['2026-12-21 10:07', '2026-12-21 10:15'],
  ['2026-12-21 10:30:59', '2026-12-21 10:30'],
  ['2026-12-31 23:50', '2027-01-01 00:00'],
])('at %s a booking proposes %s', (now, start) => {
  const { date, time } = nextQuarter(new Date(now))
  expect(ymdHM(new Date(`${date}T${time}`))).toBe(start)
})

// What has no known shape comes back trimmed but otherwise as typed. Parts of a second are cut
// off, not rounded.
test('dates and times are tidied where they can be, and lengths have no hours', () => {
  expect([' 2026/11/7', '2026.1.17', '下周一'].map(looseDate)).toEqual(['2026-11-07', '2026-01-17', '下周一'])
  expect(['9:5 ', '9点'].map(looseTime)).toEqual(['09:05', '9点'])
  expect([0, 59.75, 4503].map(clockText)).toEqual(['00:00', '00:59', '75:03'])
})
