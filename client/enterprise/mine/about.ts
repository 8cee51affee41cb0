/** The product, its operator and its legal pages. */
import { backend } from '../../kit/backend'
import { tag, row, rows } from '../../kit/records'
import { html, card, facts, notes, note } from '../../kit/page'
import { drawPage, here, show } from '../../shell/routing/routing'
import { BRAND } from '../../shell/session/user'
import { copyright, OPERATOR, running } from '../operator/operator'

/**
 * The paths are relative to /factory/ on the back end. The third opens a section of the first
 * page, so it depends on that anchor staying there.
 */
const LEGAL = [
  ['隐私政策', 'privacy.html'],
  ['用户服务协议', 'terms.html'],
  ['权限使用说明', 'privacy.html#permissions'],
] as const

const ABILITIES = [
  '生产管理（排产 / 工单 / 产能 / 大屏）',
  '人员管理（档案 / 考勤 / 请假 / 加班 / 调岗）',
  '审批流（可配置多级 / 会签 / 抄送 / 传阅）',
  '报价与成本核算（成本仅管理层可见）',
  '消息沟通（群聊 / 单聊 / 附件 / 语音 / @提醒）',
  '视频会议（投屏 / 语音识别 / 智能纪要）',
  '巡检管理（日常 / 安全 / 生产 / 点检 / 消防）',
  '待办中心（会议待办 + 审批待办统一收口）',
]

/**
 * Draws at once with the version already known and asks for the published one afterwards, so a
 * slow or absent feed doesn't hold up the page.
 */
export async function vAbout() {
  // An empty number means that the filing isn't complete, and the text for the meantime takes its
  // place.
  const filed = (number: string, meanwhile: string) => number || html`<span class="note">${meanwhile}</span>`
  // Given as a function, so that a later drawing reads running.version anew.
  drawPage(() => [
    { back: ['返回', () => show('vMine')], title: '关于我们' },
    html`<section class="card empty">
      <img src="/factory/icons/icon-192.png" width="72" height="72" alt="" />
      <b>${BRAND}</b>
      <p>数字工业 · 一体化管理平台</p>
      <p>${tag(`版本 ${running.version}`, 'blue')}</p>
    </section>`,
    card(
      '公司信息',
      facts(['公司名称', OPERATOR.name], ['业务范围', OPERATOR.business], ['所在地', OPERATOR.place]),
    ),
    card(
      '备案信息',
      facts(
        ['ICP 备案号', OPERATOR.icp],
        ['APP 备案号', filed(OPERATOR.appFiling, '备案中')],
        ['公安联网备案', filed(OPERATOR.policeFiling, '待办理')],
      ),
    ),
    card(
      '法律条款',
      rows(LEGAL, ([title, path]) =>
        row({ title, open: () => open(backend(`/factory/${path}`), '_blank', 'noopener') }),
      ),
    ),
    card('系统能力', notes(...ABILITIES)),
    card(
      '技术说明',
      note(
        html`实时对端音视频需部署信令服务器与推流服务；<br />语音识别需接入第三方 ASR 服务（讯飞/阿里云等）。`,
      ),
    ),
    html`<footer class="notes">${copyright()}</footer>`,
  ])
  await here(readVersion())
}

/** The feed is optional: without it the build's label stays. */
async function readVersion() {
  // The time in the address makes it differ from call to call, so a cached copy doesn't answer. A
  // failed connection and a body that isn't JSON both end as undefined.
  const feed = await fetch(backend(`/factory/version.json?_=${Date.now()}`))
    .then((reply) => reply.json())
    .catch(() => undefined)
  // The first filled value wins: ver, then version, then the label held so far. A number such as
  // 12 becomes the text "12". The object is shared, so factoryMenu shows the new version too.
  running.version = String(feed?.ver || feed?.version || running.version)
}
