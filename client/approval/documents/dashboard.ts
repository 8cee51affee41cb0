/** "效率诊断": how many documents there are, how long they take, and which of them are late. */
import type { Dashboard, Share, Waiting } from '../../../api/approval/documents/dashboard'
import { leftHours } from '../../../api/approval/documents/record'
import { percent, round } from '../../../api/money'
import { dayText } from '../../../api/times'
import { html, button, card, empty, page, type View, minuteOf, toast } from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import { barRow, fmt, kpi, kpis, rateText, tag, row, rows } from '../../kit/records'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, show, redraw } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { state } from '../../shell/session/user'
import { approvalTabBar } from '../forms/tab-bar'

/**
 * As const keeps the literal texts, so these lists serve as the options of the chips and as the
 * types of the two variables below.
 */
const SCOPES = ['企业', '个人'] as const
const SECTIONS = ['全部', '模板诊断', '人员诊断', '部门诊断'] as const

/**
 * Both choices live outside the function that draws the page, so they survive leaving the
 * dashboard and coming back.
 */
let shownScope: (typeof SCOPES)[number] = '企业'
let openSection: (typeof SECTIONS)[number] = '全部'

export function vApprovalDash() {
  // The role is checked before service() is called, so staff are sent to the approval centre
  // without the figures being requested.
  if (state.role === 'staff') {
    toast('⚠️ 效率诊断仅管理层可查看', false)
    return show('vApprovalCenter')
  }
  return service({
    frame: (content) =>
      page(
        { back: backTo('返回审批', 'vApprovalCenter'), title: '效率诊断', sub: '审批效率统计看板' },
        chips(asOptions(SCOPES), shownScope, (scope) => ((shownScope = scope), redraw())),
        html`<p class="note">📅 近30天 ${lastThirtyDays()}</p>`,
        content,
        approvalTabBar('效率诊断'),
      ),
    // The scope is part of the request, which is why its chip calls redraw(). The section chip
    // merely sets openSection, as diagnoses() chooses among figures that are already there.
    load: () => apiGet(`/approval/dashboard?scope=${shownScope === '个人' ? 'mine' : 'all'}`),
    // Returns a function rather than the finished views, so that openSection is read when the
    // content is drawn and not once when the figures arrive.
    content: (figures) => () => [
      kpis(
        kpi('流程平均耗时', figures.documents ? figures.hours.toFixed(1) : 0, 'h'),
        kpi('节点平均耗时', figures.nodeHours.toFixed(1), 'h'),
        kpi('审批单量', fmt(figures.documents)),
        kpi('审批使用人', fmt(figures.submitters)),
      ),
      chips(asOptions(SECTIONS), openSection, (section) => (openSection = section)),
      volumes(figures),
      late(figures),
      diagnoses(figures),
      urgeRecord(figures),
    ],
  })
}

/** "2026.12.01 - 2026.12.30" */
const lastThirtyDays = () => `${dayText(-29)} - ${dayText()}`.replace(/(\d)-/g, '$1.')

function volumes({ documents, pending, passed, rejected, hours, overdue, soon }: Dashboard) {
  // The rejection rate counts decided documents, leaving pending ones out. With 9 passed and 3
  // rejected, handled is 12 and the rate 25.0, which is above 20 and so gets the warning style.
  // With none handled the note says so instead of giving a count.
  const handled = passed + rejected
  const rate = percent(rejected, handled, 1)
  return kpis(
    kpi('提交单据', fmt(documents), '单', '模板单据'),
    kpi('待审批', fmt(pending), '单', '处理中', pending ? 'wn' : ''),
    kpi('已通过', fmt(passed), '单', '归档生效'),
    kpi('已驳回', fmt(rejected), '单', '终止'),
    kpi(
      '驳回率',
      rateText(rate.toFixed(1), handled),
      '',
      handled ? `共 ${handled} 单已办` : '暂无已办',
      rate > 20 ? 'wn' : '',
    ),
    kpi('平均耗时', documents ? hours.toFixed(1) : 0, '小时', '提交到办结'),
    kpi('超时单据', fmt(overdue), '单', '超时限未办', overdue ? 'dn' : ''),
    kpi('临近超时', fmt(soon), '单', '剩余 ≤2 小时', soon ? 'wn' : ''),
  )
}

/**
 * Each list comes with its own total. The totals soon and overdue decide whether a card appears,
 * and only() compares them with the lengths of the lists to say when documents are missing from
 * view.
 */
function late({ soon, soonDocs, overdue, overdueDocs }: Dashboard) {
  const line = ({ no, by, hours, limit }: Waiting) =>
    `${no} ｜ ${by} ｜ 已提交 ${hours} 小时（时限 ${limit}h）`
  const urge = (text: string, { no }: Waiting) => button(text, () => urgeDoc(no), 'small main')
  // A document close to its limit can still be handled in time, so it gets a button to open it
  // besides the one for urging.
  const nearly = (doc: Waiting) =>
    row({
      title: doc.type,
      mark: tag(`剩 ${leftHours(doc)} 小时`, 'amber'),
      text: line(doc),
      buttons: [button('去处理', () => show('vDocDetail', doc.no), 'small'), urge('📣 提前催办', doc)],
    })
  // The tag shows the hours beyond the limit, to one decimal: 26.5 hours against a limit of 24
  // gives 2.5. Earlier urges are listed with their sender and minute, so that the next person sees
  // who has already pressed.
  const past = (doc: Waiting) => {
    const urges = doc.urges.map(({ by, at }) => `${by} ${minuteOf(at)}`)
    return row({
      title: doc.type,
      mark: tag(`超时 ${round(doc.hours - doc.limit, 1)} 小时`, 'red'),
      text: [line(doc), urges.length && `📣 已催办 ${urges.length} 次：${urges.join(' / ')}`],
      buttons: urge('📣 一键催办', doc),
    })
  }
  return [
    !!soon && card('⚠️ 临近超时（剩余 ≤2 小时）', [rows(soonDocs, nearly), only(soonDocs, soon, '最紧急')]),
    !!overdue &&
      card('⏰ 超时待办（超时限）', [rows(overdueDocs, past), only(overdueDocs, overdue, '超时最久')]),
  ]
}

function urgeDoc(no: string) {
  return saved(apiPost('/approval/urge', { no }), {
    alert: true,
    // The count comes from the reply, so it includes urges by others that this page may not have
    // loaded.
    done: ({ count }) => `已催办\n单号：${no}\n已向当前审批人推送催办提醒\n累计催办 ${count} 次`,
  })
}

function diagnoses({ types, approvers, depts }: Dashboard) {
  // Gives the view when its own section or 全部 is chosen, and false otherwise.
  const section = (name: typeof openSection, view: View) => ['全部', name].includes(openSection) && view
  // toSorted returns a copy, so the bar chart of the same approvers below keeps the order in which
  // they were received. The lowest average comes first and takes the first medal.
  const ranked = approvers.toSorted((a, b) => a.hours - b.hours)
  // The places 0 to 2 get medals; at 3 the lookup finds nothing and the icon becomes "4.". An
  // average of up to 6 hours is green, up to 24 amber and beyond that red, so 7.5 hours is amber.
  const rank = ({ name, count, passed, hours }: (typeof ranked)[number], at: number) =>
    row({
      icon: ['🥇', '🥈', '🥉'][at] ?? `${at + 1}.`,
      title: name,
      text: `处理 ${count} 单 ｜ 通过 ${passed} 单`,
      end: html`平均耗时 ${tag(`${hours.toFixed(1)}h`, hours <= 6 ? 'green' : hours <= 24 ? 'amber' : 'red')}`,
    })
  return html`<div class="two">
    ${section('模板诊断', card('单据类型分布', bars(types, '单', '暂无数据')))}
    ${section('人员诊断', [
      card('审批人处理量', bars(approvers, '次', '暂无审批记录')),
      card('🏆 审批效率排行', rows(ranked, rank, '暂无审批记录')),
    ])}
    ${section('部门诊断', card('部门待办分布', bars(depts, '单', '暂无部门数据')))}
  </div>`
}

function bars(shares: Share[], unit: string, none: string) {
  // The largest count is the scale for the bars. For an empty list this is -Infinity, which is
  // never used, because no bar is drawn then.
  const most = Math.max(...shares.map(({ count }) => count))
  const bar = ({ name, count }: Share) => barRow(name, count, most, 'blue', `${count} ${unit}`)
  return shares.length ? shares.map(bar) : empty(none)
}

function urgeRecord({ urgedDocs, urged }: Dashboard) {
  // Gives one row for each urge, not for each document: a document urged three times fills three
  // rows. The note from only() still counts documents, since it is given urgedDocs and not these
  // lines.
  const lines = urgedDocs.flatMap(({ no, type, urges }) =>
    urges.map(({ by, at }) => row({ title: `${type} ${no}`, text: `${by} 催办 · ${minuteOf(at)}` })),
  )
  return card('催办记录', [rows(lines, '暂无催办记录'), only(urgedDocs, urged, '最新')])
}

/** Says so when a list shows only some of its documents. */
function only({ length }: readonly unknown[], all: number, which: string) {
  // For 20 listed out of 34 the note names both numbers; when the list is complete the result is
  // false and nothing is added.
  return length < all && html`<p class="note">共 ${all} 单，仅列出${which}的 ${length} 单</p>`
}
