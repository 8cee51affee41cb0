/** Puts the back end's figures into sentences. A line that begins with two wide blanks adds to the one above it. */
import { yuan, exact, percent } from '../../../../api/money'
import type { StockSummary } from '../../../../api/warehouse/ledger'
import { type Amount, together } from '../../../../api/warehouse/units'
import type { DayFigures, Goods, Ranked, Ranking } from '../../../../api/workbench/assistant'
import { amountsText, figuresText } from '../../../kit/amounts'
import { fmt } from '../../../kit/records'
import { made, worded } from '../../../shell/words/industry-words'
import type { Topic } from '../understanding/replies'

/**
 * Turns the figures for a day, a month, a ranking or the stock into finished Chinese text and
 * returns it, so that the callers do the asking and the telling. For the day's figures a topic
 * selects section functions, and each of them gives a list of lines in which a falsy entry stands
 * for a line that doesn't apply. The shared join drops those entries, so a section can write its
 * conditions in place. Rankings go through the same join, while the stock texts are built
 * directly. Nothing here keeps state.
 */
type Lines = (string | false | 0 | undefined)[]

/**
 * Drops 0 as well as false and undefined, so `pending && …` leaves no stray "0" in the answer when
 * nothing is pending.
 */
const joined = (lines: Lines) => lines.filter(Boolean).join('\n')
const where = ({ dept }: DayFigures) => (dept ? `· ${dept}` : '')
const amounts = (all: readonly Amount[]) =>
  made(all)
    .map(({ qty, unit }) => `${qty} ${unit}`)
    .join('、')
const rejects = (bad: readonly Amount[]) => (bad.length ? `，不良 ${amounts(bad)}` : '')

/**
 * The order of the functions in `parts` is the order of the paragraphs. A new topic needs an entry
 * here, since the lookup has no fallback.
 */
export function dayFiguresText(topic: Topic, figures: DayFigures) {
  const parts = {
    att: [attendance],
    prod: [production],
    month: [month],
    leave: [leaves, nobodyAway],
    all: [attendance, production, otherWork],
  }
  return joined(parts[topic].flatMap((lines) => lines(figures)))
}

function attendance(figures: DayFigures): Lines {
  if (!figures.att) return ['👥 出勤：暂无数据']
  // `due` falls back to 0, which switches the low-attendance warning off below.
  const { came, total, late, due = 0, lateMin, absent, firstIn } = figures.att
  if (figures.scope === 'mine') {
    if (!came) return ['👥 你今天还没有打卡记录']
    // Absence is tested before lateness, because it also reports the late minutes: with `absent`
    // set and `lateMin` 130 the text says 晚到 130 分钟，按旷工计, whatever `late` holds.
    const lateness = absent ? `，晚到 ${lateMin} 分钟，按旷工计` : late ? `，迟到 ${lateMin} 分钟` : '，正常'
    return [`👥 你今天${firstIn ? ` ${firstIn} ` : '已'}打卡${lateness}`]
  }
  const rate = percent(came, total)
  const lateOnes = late ? `，迟到 ${late} 人` : '，无人迟到'
  return [
    `👥 出勤${where(figures)}：打卡 ${came} 人（在册 ${total} 人，出勤率 ${rate}%）${lateOnes}`,
    due > 0 && percent(came, due) < 80 && '　　⚠ 出勤率偏低，建议问一下缺勤原因',
  ]
}

function production(figures: DayFigures): Lines {
  if (!figures.prod) return ['🏭 产量：暂无数据']
  const { cnt, good, bad, rate, people, prevGood, pending } = figures.prod
  const done = `报工 ${cnt} 笔，完成 ${amounts(good)}`
  // Used only for figures of more than the user. The personal line adds the rejects without the
  // rate, though the warning under 95% can follow either one.
  const quality = bad.length ? `${rejects(bad)}（良品率 ${rate}%）` : '，无不良'
  // Yesterday's amounts drive the comparison, one phrase for each unit. Without any, the missing
  // reports are mentioned only if something good was made today.
  return [
    figures.scope === 'mine'
      ? `🏭 你今天${done}${rejects(bad)}`
      : `🏭 产量${where(figures)}：${done}${quality}${people ? `，${people} 人参与` : ''}`,
    prevGood.length
      ? `　　比昨天${prevGood.map((before) => change(before, good)).join('，')}`
      : good.length > 0 && '　　昨天没有报工记录',
    rate !== undefined && rate < 95 && '　　⚠ 良品率低于 95%，建议查一下不良原因',
    pending && `　　${pending} 笔报工待确认`,
  ]
}

/** "多 200 件（+20%）" */
function change({ qty: before, unit }: Amount, today: readonly Amount[]) {
  // A unit that was made yesterday but not today counts as 0, so 200 件 before and none now reads
  // as 200 fewer. A unit that is new today has no phrase, since the caller goes through
  // yesterday's list.
  const qty = today.find((each) => each.unit === unit)?.qty ?? 0
  const gap = Math.abs(exact(qty - before))
  // The gap is absolute, so direction is carried by the word and the sign alone, which must stay
  // paired.
  const [word, sign] = qty >= before ? ['多', '+'] : ['少', '-']
  return `${word} ${gap} ${unit}（${sign}${percent(gap, before)}%）`
}

function month(figures: DayFigures): Lines {
  if (!figures.prod) return ['🏭 产量：暂无数据']
  const { monthGood: good, monthBad: bad, monthRate: rate } = figures.prod
  return [
    `🏭 本月累计${where(figures)}：完成 ${amounts(good)}${rejects(bad)}`,
    rate !== undefined && `　　本月良品率 ${rate}%`,
  ]
}

/**
 * Missing leave figures are reported as not found, unlike a zero, which still gives a pending
 * count.
 */
const leaves = ({ leave, dept = '' }: DayFigures): Lines => [
  leave ? `🌴 请假：${leave.pending} 单待审批` : '🌴 请假：查不到',
  leave && leave.away > 0 && `　　今天${dept}有 ${leave.away} 人请假`,
]

/** Who asks how many are on leave gets an answer, also when nobody is. */
const nobodyAway = ({ leave, dept = '' }: DayFigures): Lines => [
  leave?.away === 0 && `　　今天${dept}没有人请假`,
]

/**
 * Leave is added only if its figures came, so the full summary stays silent where the question
 * about leave itself would answer 查不到.
 */
function otherWork(figures: DayFigures): Lines {
  const { ops, stock, appr, leave } = figures
  return [
    ops &&
      `📦 现场：领料/出入库 ${ops.pick.cnt + ops.in.cnt + ops.out.cnt} 笔${ops.pending ? `，${ops.pending} 笔待处理` : ''}`,
    `📊 库存：${stock.cnt} 个品类${stock.low ? `，${stock.low} 项低于安全库存` : '，无缺料'}`,
    `📝 审批：${appr.pending} 单待审批`,
    ...(leave ? leaves(figures) : []),
  ]
}

const TITLES = { machine: '🏭 近30天机台产出', worker: '🏆 今天产量排名', op: '⚙️ 近30天工序产出' }
/**
 * Places beyond the third fall back to a number: index 3 becomes "4.".
 */
const MEDALS = ['🥇', '🥈', '🥉']

export function rankingText(type: Ranking, rows: Ranked[]) {
  // `second` is needed only to decide whether a comparison makes sense; a single row gets neither
  // a lead nor a share.
  const [first, second] = rows
  if (!first) return '近30天没有相关记录'
  // Only what is counted alike can be compared.
  const [total, others] = together(rows.flatMap(({ good }) => good))
  // Reads the first good amount of the top two rows; a row without one counts as 0.
  const [best = 0, next = 0] = rows.map(({ good }) => good[0]?.qty)
  return joined([
    worded(TITLES[type]),
    ...rows.map(
      ({ k, good, bad }, at) =>
        `  ${MEDALS[at] ?? `${at + 1}.`} ${k}：${amountsText(made(good))}${bad.length ? `（不良 ${figuresText(bad)}）` : ''}`,
    ),
    ...(second && total && !others
      ? [
          type === 'worker' && `　　${first.k} 领先第二 ${exact(best - next)} ${total.unit}`,
          type === 'machine' && `　　${first.k} 占前8总产出 ${percent(best, total.qty)}%`,
        ]
      : []),
  ])
}

/** What is left of the goods that a question names. */
export const leftText = (goods: Goods[]) =>
  goods.map(({ name, qty, unit }) => `📊 ${name}：还有 ${fmt(qty)} ${unit}`).join('\n')

/**
 * The sentence takes its count from `low` and its names from `lowList`, so both must describe the
 * same goods.
 */
export function stockText({ cnt, seePrice, value = 0, low, lowList }: StockSummary) {
  const worth = seePrice ? `估值约 ${yuan(value)}。` : '（金额按权限隐藏，需要看金额请找管理员开通）'
  const short = lowList.map(({ name, qty, unit }) => `${name}（${qty}${unit}）`).join('、')
  return `当前库存共 ${cnt} 个品类。${worth}${low ? `其中 ${low} 项低于安全库存：${short}。` : '全部高于安全库存。'}`
}
