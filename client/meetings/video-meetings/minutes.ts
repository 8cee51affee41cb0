/** The minutes of a meeting: what was said is sorted by keywords into questions, decisions and to-dos. */
import { groupBy } from '../../../api/groups'
import { clockText } from '../../../api/times'

/** A line of the meeting's chat. */
export interface Said {
  /** The speaker; "我" for what the user's own microphone heard. */
  n: string
  m: string
  /** It is a caption, and wasn't typed. */
  asr?: true
}

export interface MinutesRow {
  speaker: string
  text: string
  kind: 'ask' | 'decision' | 'todo' | 'talk'
  /** The words of a deadline, if any. */
  when: string
  /** Who is named in it, or else the speaker. */
  owner: string
}

interface EndedMeeting {
  title: string
  date: string
  time: string
  members: string[]
  code: string
  /** Seconds. */
  dur: number
  /** The names of the files that were on show at the end. */
  files: string[]
  chat: Said[]
}

/** The first group with a keyword in the line decides. */
const KEYWORDS = [
  ['ask', /[?？吗哪]|怎么|如何|多少/],
  ['decision', /决定|定了|确定|同意|通过|确认|批准|就这么|一致|可以|行/],
  [
    'todo',
    /要|安排|跟进|负责|完成|截止|落实|尽快|务必|记得|别忘|核|盘点|统计|对接|协调|准备|提交|整改|清理|排产|加开|加班|调过来|出货|交付|交期|查一下|看一下|发群里|上报|汇报|通知/,
  ],
] as const

const WHEN =
  /今天|明天|后天|本周|下周|这周|月底|月初|年底|周[一二三四五六日天]|(\d\d?\s*月\s*)?\d\d?\s*[日号]/

const MARKS = { ask: '[提问]', decision: '[决议]', todo: '[待办]', talk: '' }

/** Of several people named in a line, the one who stands first in `people` is responsible. */
export function minutesRow(speaker: string, text: string, people: string[]): MinutesRow {
  return {
    speaker,
    text,
    kind: KEYWORDS.find(([, words]) => words.test(text))?.[0] ?? 'talk',
    when: WHEN.exec(text)?.[0] ?? '',
    owner: people.find((name) => name && text.includes(name)) ?? speaker,
  }
}

/** `me` is the user's name. */
export function smartMinutes(
  { title, date, time, members, code, dur, files, chat }: EndedMeeting,
  me: string,
) {
  const rows = chat.map(({ n, m }) => minutesRow(n === '我' ? me : n, m, [me, ...members]))
  const ofKind = (kind: MinutesRow['kind']) => rows.filter((row) => row.kind === kind)
  const [decisions, todos, asks] = [ofKind('decision'), ofKind('todo'), ofKind('ask')]

  const sections = [
    section('一、会议概况', [
      `主题：${title}`,
      `时间：${date} ${time}（实际 ${clockText(dur)}）`,
      `参会人：${members.join('、') || '—'}`,
      `会议号：${code}`,
    ]),
    section(
      '二、发言记录',
      [...groupBy(rows, ({ speaker }) => speaker)].flatMap(spoken),
      '（本场无文字发言）',
    ),
    section(`三、会议决议（${decisions.length} 条）`, decisions.map(numbered), '暂无明确决议'),
    section(`四、待办事项（${todos.length} 条）`, todos.flatMap(toDo), '暂无待办'),
    section(`五、待答疑问题（${asks.length} 条）`, asks.map(numbered)),
    section(
      `${asks.length ? '六' : '五'}、投屏材料`,
      files.map((name) => `· ${name}`),
    ),
    '—— 纪要由系统自动整理，请核对后使用',
  ]
  return { text: `【会议纪要】\n${sections.filter(Boolean).join('\n\n')}`, todos }
}

/** A section without lines says `none`, or is left out. */
function section(heading: string, lines: string[], none?: string) {
  if (!lines.length && !none) return ''
  return [heading, ...(lines.length ? lines : [none])].join('\n  ')
}

const spoken = ([speaker, rows]: [string, MinutesRow[]]) => [
  `${speaker}（${rows.length} 条）`,
  ...rows.map(({ kind, text, when }) => `  · ${MARKS[kind]}${text}${when && `（${when}）`}`),
]

const numbered = ({ text, speaker }: MinutesRow, at: number) => `${at + 1}. ${text} —— ${speaker}`

const toDo = ({ text, owner, when }: MinutesRow) => [
  `□ ${text}`,
  `   负责人：${owner}${when && `　时限：${when}`}`,
]
