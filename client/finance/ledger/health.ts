/** 数据体检: which data the books still lack, and the import of opening balances. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { DataOf, Reply } from '../../../api/contract'
import type { OpeningTotals } from '../../../api/finance/ledger/openings'
import type { Health, HealthCheck } from '../../../api/finance/ledger/health'
import { groupBy } from '../../../api/groups'
import type { Right } from '../../../api/rights'
import { yuan } from '../../../api/money'
import { html, actions, button, callout, card, facts, type View, toast } from '../../kit/page'
import { ymd } from '../../kit/dates'
import { ask, sheet } from '../../kit/dialogs'
import { seenOf } from '../../kit/edits'
import { fmt, progress, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { here, isOpen, show, redraw } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { settleAlike } from './alike'
import { depreciate } from './depreciation'
import { backToHub, headLine } from './book-period'
import { billTollWork, settleShops } from './shop-books'
import { settleStock } from './stock-value'
import { proposeVoucher } from './vouchers'

/**
 * Shows which checks of the books are still open and leads from each to its remedy. The back end
 * delivers the score and the checks, and a check's `action` decides the way: a key of `CURES` is
 * settled by a function from here, and other actions lead to a screen. The first open check is the
 * next step and gets the main button. The import of opening balances has a sheet of its own, which
 * keeps the last known totals and sends them along with the next import.
 */
const MARKS = { ok: ['✓', 'green'], part: ['!', 'amber'], na: ['–', 'gray'], missing: ['○', 'red'] } as const

/** What the accountant settles here. */
const CURES = {
  openingImport: importOpenings,
  openingBills: billOpenings,
  typedBills: bookTypedBills,
  // The check's own period is handed on, so the run covers the month that was found lacking, even
  // if another one is picked on the statements. Without a period `depreciate` falls back to its
  // default.
  depreciation: ({ period }: HealthCheck) => depreciate(period),
  stockGap: settleStock,
  alikeVouchers: settleAlike,
  shops: settleShops,
  tollFees: billTollWork,
}
/**
 * The guard narrows the action to a key of `CURES`, which lets `settle` index the table without a
 * cast.
 */
const isCured = (action: HealthCheck['action']): action is keyof typeof CURES => action in CURES

/** What another screen asks of whoever settles something there, and wouldn't say. */
const RIGHTS: Partial<Record<HealthCheck['action'], Right>> = {
  vInitWiz: BOOKKEEPING,
  vSalary: 'hr.edit',
  vWms: 'wms.edit',
}

export function vFinHealth() {
  return service({
    head: { back: backToHub(), title: '🩺 数据体检', sub: '看看还差哪些数据' },
    waiting: '检测中…',
    async load(): Promise<Reply<Health>> {
      const reply = await settled(apiGet('/fin/health'))
      // The reason follows the heading after a colon. If the reply gives none, the filter drops it
      // and the heading stands without a dangling colon.
      return reply.ok ? reply : { ...reply, msg: ['检测失败', reply.msg].filter(Boolean).join('：') }
    },
    content(health) {
      const next = health.items.find(isOpenCheck)
      // Keeps one main button on the page. If the import is the next step, the button at the top
      // takes the emphasis and the check's own row goes without.
      const isToImport = may(BOOKKEEPING) && next?.action === 'openingImport'
      return [
        scorePanel(health),
        may(BOOKKEEPING) &&
          actions(
            button('📥 导入期初', () => importOpenings(), isToImport ? 'main' : ''),
            button('初始化科目', () => addSubjects()),
          ),
        [...groupBy(health.items, ({ mod }) => mod)].map(([mod, checks]) =>
          card(
            mod,
            rows(checks, (check) => checkRow(check, check === next && !isToImport)),
          ),
        ),
      ]
    },
  })
}

function scorePanel({ score, level, done, total }: Health) {
  // The limits belong to the better colour: 85 is green, 84 and 55 are amber, 54 is red.
  const colour = score >= 85 ? 'green' : score >= 55 ? 'amber' : 'red'
  return card(tinted(`${score}分`, colour), [
    headLine(tinted(level, colour), `已完成 ${done} / ${total} 项`),
    progress(score, 100, colour),
  ])
}

/**
 * `ok` and `na` both count as closed, so such checks get no button and can't become the next step.
 */
const isOpenCheck = ({ state }: HealthCheck) => state === 'part' || state === 'missing'

/**
 * The button needs an open check and a user with the right for it: bookkeeping for what is settled
 * here, the entry in `RIGHTS` for the screens listed there, and no special right for the others.
 * If the check brings a voucher, a bookkeeper is offered that voucher instead of the usual way.
 */
function checkRow(check: HealthCheck, isNext: boolean) {
  const { name, hint, state: found, action, actionName, voucher } = check
  const [mark, colour] = MARKS[found]
  return row({
    key: action,
    icon: tinted(mark, colour),
    title: name,
    text: hint,
    end:
      isOpenCheck(check) &&
      may(isCured(action) ? BOOKKEEPING : (RIGHTS[action] ?? 'everyone')) &&
      button(
        actionName,
        () => (voucher && may(BOOKKEEPING) ? proposeVoucher(voucher) : settle(check)),
        isNext ? 'small main' : 'small',
      ),
  })
}

function settle(check: HealthCheck): unknown {
  const { action, period } = check
  if (isCured(action)) return CURES[action](check)
  // `vouchers` is the one action that isn't a screen's name. It opens the `vch` part of the
  // statements, in the period of the check.
  return action === 'vouchers' ? show('vFinReport', 'vch', period) : show(action)
}

async function billOpenings({ hint }: HealthCheck) {
  // The check's hint opens the question, so the user confirms the finding whose button was tapped.
  if (!(await ask(`${hint}。现在登记？\n到期日按客户的账期，可在「应收账款」里修改。`))) return
  await saved(apiPost('/fin/opening/bill'), { done: ({ billed }) => `已登记 ${billed} 笔应收` })
}

async function bookTypedBills({ hint }: HealthCheck) {
  if (
    !(await ask(`${hint}。现在记账？\n每笔按开单日记入应收账款和主营业务收入。已手工记过账的，会先问一声。`))
  )
    return
  await saved(apiPost('/ar/book'), { done: ({ booked }) => `已补记 ${booked} 笔应收` })
}

function addSubjects() {
  return saved(apiPost('/fin/subject/init'), { done: ({ total }) => `科目已初始化，共 ${total} 个` })
}

async function importOpenings() {
  const before = await here(apiGet('/fin/opening/list'))
  if (!before.ok) return toast(before.msg || '加载失败', false)
  // This one object serves as long as the sheet is open. Each import writes its new totals into
  // it, and the main button, the warning and `seen` all read from it.
  const shown = before.data
  // The columns are parted by tabs, and the side without a balance stays empty: 1002 has 500000 as
  // its debit, 2202 skips that column and has 80000 as its credit.
  const hint = '1002\t银行存款\t500000\t\n1122\t应收账款\t120000\t\n2202\t应付账款\t\t80000'
  const pasted = form({ text: field.text('科目余额表', { lines: 7, hint }) })
  // False when no account has been entered, so nothing is shown at first. Later the result of the
  // last import takes this place.
  let outcome: View = shown.list.length > 0 && held(shown.list.length, shown)

  // Judged by the amounts and not by the number of accounts, so a list of nothing but zeros
  // doesn't count as begun.
  const isBegun = () => shown.debit_total + shown.credit_total > 0

  async function opImport(replace: boolean) {
    const { text } = pasted.draft
    if (!text) return toast('请先粘贴数据', false)
    const { period } = shown
    // Both are texts of a year and a two-digit month, so `<` puts them in calendar order. The
    // warning comes only if the books began before the current month; without a period there is
    // nothing to warn of.
    if (period && period < ymd().slice(0, 7) && !(await ask(`${carriedOn(period)}\n\n仍要改动期初余额？`)))
      return
    // The totals that the accountant had in view go along, so the back end can tell whether they
    // still hold. They have to be read before the reply overwrites them.
    const seen = seenOf(shown, 'debit_total', 'credit_total')
    const reply = await settled(apiPost('/fin/opening/import', { text, replace, seen }))
    // Done for a refused import too: if the refusal carries totals, the next attempt is sent with
    // those. `Object.assign` ignores a reply without data.
    Object.assign(shown, reply.data)
    outcome = reply.ok ? imported(reply.data) : callout(reply.msg || '导入失败', 'red')
    // The accountant may have left for another screen while the import ran, and that one isn't to
    // be redrawn for this.
    if (reply.ok && isOpen('vFinHealth')) await redraw()
  }

  sheet(
    '期初余额',
    () => [
      callout([
        '从原财务系统导出科目余额表，复制粘贴到下面即可。\n格式：',
        html`<b>科目代码 科目名称 期初借方 期初贷方</b>`,
        '（Tab 或逗号分隔）\n客户和供应商的欠款可以每家一行，名称处写对方的名称。',
      ]),
      html`<div class="form books-paste">${pasted.fields()}</div>`,
      outcome,
      // What has been entered isn't wiped out by the next best button.
      actions(
        button('追加导入', () => opImport(false), isBegun() ? 'main' : ''),
        button('覆盖导入', () => opImport(true), isBegun() ? '' : 'main'),
      ),
    ],
    { id: 'finOpening' },
  )
}

/** Other programs want new opening balances for each year. */
const carriedOn = (period: string) =>
  `账簿从 ${period} 开始，期初余额是那个月初的。以后每月、每年自动结转，新的一年不用再导入；改动它会改变此后每个月的余额。`

function held(count: number, { debit_total, credit_total, balanced, diff }: OpeningTotals) {
  return facts(
    [
      '期初余额',
      [`已录 ${count} 个科目 · `, balanced ? tinted('平衡', 'green') : tinted(`差 ${fmt(diff)}`, 'red')],
    ],
    ['借方合计', yuan(debit_total)],
    ['贷方合计', yuan(credit_total)],
  )
}

/**
 * Green needs both balanced totals and at least one imported account. 12 accounts that don't
 * balance are red, and so is an import of 0 although the totals balance. `!!` turns a count of 0
 * into false, which keeps a stray 0 out of the text.
 */
function imported(result: DataOf<'POST /fin/opening/import'>) {
  const { missed, miss_list, balanced } = result
  return callout(
    [
      `导入 ${result.imported} 个科目`,
      !!missed && tinted(`，${missed} 个未匹配`, 'red'),
      `\n借方 ${yuan(result.debit_total)} · 贷方 ${yuan(result.credit_total)} · ${balanced ? '借贷平衡 ✓' : '借贷不平'}`,
      !!missed && tinted(`\n未匹配：\n${miss_list.join('\n')}`, 'red'),
    ],
    balanced && result.imported ? 'green' : 'red',
  )
}
