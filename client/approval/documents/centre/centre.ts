/** The approval centre: what waits for the user, what they have handled or filed, and what was copied to them. */
import {
  type ApprovalItem,
  isFigure,
  type Scope,
  SCOPES,
  type Sort,
  SORTS,
} from '../../../../api/approval/documents/overviews'
import { isOverdue, hasOwnScreen, stateOf } from '../../../../api/approval/documents/record'
import { waitingPunches } from '../../../hr/attendance/waiting-punches'
import { html, button, buttons, panel, empty, failed, dotted, spread } from '../../../kit/page'
import { asOptions, chips, search, tabs } from '../../../kit/choices'
import { kpi, kpisInLine, row, rows } from '../../../kit/records'
import { ready } from '../../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import { drawPage, leaving, newest, show, to } from '../../../shell/routing/routing'
import { onReload } from '../../../shell/storage/lists'
import { APPROVAL_PERM } from '../../forms/records'
import { approvalTabBar } from '../../forms/tab-bar'
import { templateIcon } from '../filing/kinds'
import { batchButtons, selectAll, tickBox } from './batch'
import { dayOf, loadItems, moreButton, noInvoiceTag, statusTag, valuesText } from './items'
import './centre.css'
import { reachHere } from '../../../shell/requests/reach'

/**
 * Kept apart from `view`, which is a copy, because `Object.assign` changes `view` in place and a
 * reload needs the untouched start values.
 */
const FIRST_VIEW = { scope: 'todo' as Scope, type: '', search: '', sort: '超时优先' as Sort }
const view = { ...FIRST_VIEW }
onReload(() => Object.assign(view, FIRST_VIEW))

/**
 * A fresh copy at each call, so it can be kept as `asked` while `view` moves on. Blanks are
 * trimmed here only, and the search field keeps what was typed.
 */
const filter = () => ({ ...view, search: view.search.trim() })

/**
 * Without a scope the centre opens as it was left, with its type, search and order. A given scope
 * clears type and search, which might hide what the caller wants to show, but keeps the order.
 */
export async function vApprovalCenter(scope?: Scope) {
  if (scope) Object.assign(view, { scope, type: '', search: '' })
  const shown = reachHere(50)
  let [centre, found, punches] = await ready(
    [APPROVAL_PERM],
    apiGet('/approval/centre'),
    loadItems(filter(), shown),
    apiGet('/att/field/waiting'),
  )
  // Nobody waits for this request, so the page is drawn whether or not it succeeds.
  if (centre.remind) void settled(apiPost('/approval/read/remind'))
  /** What `found` was asked by. It lags behind `view` while a request is on its way. */
  let asked = filter()
  let failure = ''
  let typing: ReturnType<typeof setTimeout>
  // A search that is still waiting for its pause would otherwise load items after the page was
  // left.
  leaving(() => clearTimeout(typing))

  // The filter is taken before the request and stored with its reply, so `found` and `asked`
  // change together. A failure leaves both as they were and only sets the message, which `list`
  // shows in place of the rows with a way to try again.
  async function load() {
    const wanted = filter()
    const reply = await newest('approval items', loadItems(wanted, shown))
    failure = reply.ok ? '' : reply.msg || '加载失败'
    if (reply.ok) [found, asked] = [reply.data, wanted]
  }

  function choose(change: Partial<typeof view>) {
    Object.assign(view, change)
    return load()
  }

  // Each keystroke restarts the pause: three letters typed 100 ms apart lead to one request, 150
  // ms after the last. `view.search` changes at once, so a redraw in between keeps the typed text.
  function find(text: string) {
    view.search = text
    clearTimeout(typing)
    typing = setTimeout(load, 150)
  }

  // Goes by `asked`, not by `view`: after a change of tab the old rows stay until the reply is
  // there, and must keep the boxes and buttons that belong to them.
  function list() {
    if (failure) return failed(failure, load)
    // A status without documents may be missing from the reply and then counts as 0.
    const { 待审批 = 0, 已通过 = 0, 已驳回 = 0 } = found.byStatus
    return [
      asked.scope === 'todo' &&
        found.list.length > 0 &&
        panel(spread(selectAll(found.list), buttons(...batchButtons(found.list, '张')))),
      asked.scope === 'submit' && [
        kpisInLine(kpi('待审核', 待审批), kpi('已通过', 已通过), kpi('已驳回', 已驳回)),
        button('📄 我的申请（撤回、重新提交）', () => show('vMyDocs')),
      ],
      rows(
        found.list,
        (item) => itemCard(item, asked.scope === 'todo'),
        empty('暂无审批单', button('发起审批', to('vNewDoc'), punches.length ? 'small' : 'small main')),
      ),
      moreButton(found, shown, load),
    ]
  }

  // A scope whose count is missing gets no tab, while a count of 0 keeps its tab.
  const scopes = (Object.entries(SCOPES) as [Scope, string][]).filter(
    ([key]) => centre.counts[key] !== undefined,
  )
  // The function reads `view`, `found` and `failure` anew at each drawing. The chosen type is
  // added to the centre's types so that its chip stays even if the centre doesn't list it; the set
  // removes the double, and the filter the empty type.
  drawPage(() => [
    { title: '审批', sub: `共 ${found.count} 张` },
    html`<div class="appr-scopes">
      ${tabs(
        scopes.map(([key, name]) => [key, html`<b class="num">${centre.counts[key]}</b>${name}`] as const),
        view.scope,
        (scope) => choose({ scope }),
      )}
    </div>`,
    html`<div class="search-line">
      ${search(view.search, '搜索单号 / 提交人 / 类型', find)}
      <div class="field">
        <select
          aria-label="排序"
          @change=${(event: Event) => choose({ sort: (event.target as HTMLSelectElement).value as Sort })}
        >
          ${SORTS.map((sort) => html`<option ?selected=${sort === view.sort}>${sort}</option>`)}
        </select>
      </div>
    </div>`,
    chips(
      [['', '全部'], ...asOptions([...new Set([...centre.types, view.type])].filter(Boolean))],
      view.type,
      (type) => choose({ type }),
    ),
    waitingPunches(punches),
    list(),
    approvalTabBar('审批中心'),
  ])
}

function itemCard(item: ApprovalItem, isToDo: boolean) {
  const { no, type, about, source, st, by, dept, at, hours } = item
  // Overdue comes first, then any waiting time other than 0; 0 or missing hours read as just
  // submitted. The text is used only while the document's state still waits, else the status
  // stands there.
  const waited = isOverdue(item)
    ? html`<span class="bad">已超时 ${hours}h</span>`
    : hours
      ? `等待 ${hours}h`
      : '刚提交'
  return row({
    icon: isToDo ? tickBox(item) : templateIcon(type),
    title: dotted(isToDo ? `${templateIcon(type)} ${type}` : type, about),
    mark: [noInvoiceTag(item), statusTag(st)],
    text: [dotted(by, dept, dayOf(at)), todoSum(item), spread(`单号 ${no}`, stateOf(st).waits ? waited : st)],
    edge: isOverdue(item) ? 'red' : undefined,
    // The source decides before the scope does: a document with a screen of its own opens through
    // `vTodoDetail` even outside the to-do list.
    open: () =>
      hasOwnScreen(source) ? show('vTodoDetail', no) : show(isToDo ? 'vDocDetail' : 'vDocTrace', no),
  })
}

/** Three of the values, figures first. */
function todoSum({ vals }: ApprovalItem) {
  // The sort is stable, so figures and other values each keep their order: of four values with
  // figures in second and fourth place, the second, fourth and first are shown.
  const values = Object.entries(vals).sort(([a], [b]) => Number(isFigure(b)) - Number(isFigure(a)))
  return valuesText(values.slice(0, 3))
}
