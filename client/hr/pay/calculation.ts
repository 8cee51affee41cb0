/** A department's salary calculation, and the attendance and reports behind it. */
import { stateOf } from '../../../api/approval/documents/record'
import {
  ALL_DEPTS,
  calcsFor,
  LACKS,
  money,
  ofDept,
  payFigures,
  PIECE_RATE,
  salaryDocState,
  unsetPrices,
} from '../../../api/hr/pay-rules'
import { monthText } from '../../../api/times'
import { inLargeUnit, inWan, sum } from '../../../api/money'
import { type Amount, together } from '../../../api/warehouse/units'
import { amountsText } from '../../kit/amounts'
import {
  html,
  actionBar,
  actions,
  button,
  link,
  callout,
  card,
  panel,
  notes,
  twoLines,
  dotted,
} from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import { myConfirm, say } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany, onReload } from '../../shell/storage/lists'
import { distinct, myScope } from '../employees-in-sight'
import { loadSheet, payrollMonth, totals } from './month'
import { exportSheet } from './sheet'

const CHAIN = '部门经理核实 → 财务核准 → 总经理签批 → 会计记账 → 财务打款'

/**
 * The department both screens here work on, and the one calculateByWork and submitForApproval
 * post. It outlasts the screens, so going to the attendance board and back keeps the choice; a
 * reload of the lists puts it back to ALL_DEPTS.
 */
let dept = ALL_DEPTS
onReload(() => (dept = ALL_DEPTS))

/**
 * Joins the month's payslips with what attendance and work orders give for them, for both screens.
 * A slip drops out when the basis has no entry for it or when its net is negative: a net of -200
 * is left out, one of 0 stays.
 */
async function loadCalculation() {
  const [sheet, basis] = await ready([], loadSheet(), apiGet(`/hr/pay/basis?month=${payrollMonth()}`))
  // With the flow there, an administrator can name its people before the first calculation is submitted.
  if (!sheet.hasFlow) void settled(apiPost('/hr/pay/flow'))
  const autoOf = new Map(basis.map((auto) => [auto.no, auto]))
  // Whoever owes something is submitted alone, once it has come back.
  const people = sheet.slips.flatMap((slip) =>
    autoOf.has(slip.no) && payFigures(slip).net >= 0 ? { ...slip, auto: autoOf.get(slip.no)! } : [],
  )
  // A department chosen earlier may have nobody left, for instance after a change of month;
  // falling back avoids an empty table under a chip that is no longer offered. Callers must
  // therefore read dept only after this function has resolved.
  if (!people.some((each) => each.dept === dept)) dept = ALL_DEPTS
  return { sheet, people }
}
type Person = Awaited<ReturnType<typeof loadCalculation>>['people'][number]

/** What the shown people did at steps without a price. */
function unsetWarning(shown: readonly Person[]) {
  const steps = distinct(shown.flatMap(({ auto }) => auto.unset ?? []))
  return steps.length > 0 && callout(unsetPrices(steps), 'amber')
}

const subtitle = (count: number) => html`发放月份 ${monthText(payrollMonth())} · ${dept} · ${count} 人`
const WHO = [
  ['姓名 / 岗位', ({ name, pos }: Person) => twoLines(name, pos || '—')],
  ['工种', ({ auto }: Person) => tag(auto.wt, auto.wt === '计件' ? 'amber' : 'pur'), 'state'],
] as const
const AMOUNT = ['自动核算', ({ auto }: Person) => money(auto.amount), 'n'] as const

/** What a 中层 without a department of their own reads here. */
const NOT_HEAD = '只有部门主管能核算本部门工资，主管由管理层在「架构管理」中设置'

/**
 * Loads once and draws from that: choosing another department only assigns dept, and the function
 * given to drawPage works out the rest from the people already loaded. Automatic calculation
 * changes the slips themselves, so calculateByWork opens the screen afresh instead.
 */
export async function vSalaryCalc() {
  const { sheet, people } = await loadCalculation()
  const edits = may('hr.edit') && people.length > 0
  const depts = asOptions(distinct([ALL_DEPTS, ...people.map((each) => each.dept)]))
  // Made outside the function given to drawPage, so that drawing again for another department does
  // not replace the form and the text typed in it.
  const explanation = form({
    note: field.text('核算说明（提交后进入审批）', {
      hint: '如：11月含旺季补贴与加班费，考勤已核对',
      max: 500,
    }),
  })

  /** A passed calculation speaks for what is shown only while it covers every slip as it stands. */
  function stateOfAll(shown: Person[]) {
    const calcs = calcsFor(sheet.calcs, dept)
    // If one of three slips is not payable, passed calculations are set aside for the state, while
    // those not passed still count. No slips at all count as covered, since every holds for an
    // empty list.
    const isCovered = shown.every(({ payable }) => payable)
    return salaryDocState(isCovered ? calcs : calcs.filter((calc) => !stateOf(calc.st).passed))
  }
  drawPage(() => {
    const shown = ofDept(people, dept)
    const { st, colour, doc } = stateOfAll(shown)
    return [
      { back: backTo('返回工资发放', 'vSalary'), title: '部门工资核算', sub: subtitle(shown.length) },
      callout(`当前状态：${st}${doc ? `（${doc.no}）` : ''}\n主管提报 → ${CHAIN}`, colour),
      unsetWarning(shown),
      card(
        '选择核算部门',
        chips(depts, dept, (chosen) => (dept = chosen)),
      ),
      actions(
        edits && button('🧮 按考勤与工单自动核算', calculateByWork),
        button('📋 考勤与工单数据', to('vAttendBoard')),
      ),
      card(
        '员工工资核算（计时按考勤 / 计件按工单）',
        table(
          shown,
          [
            ...WHO,
            ['核算依据', ({ auto }) => auto.detail],
            AMOUNT,
            ['应发', (slip) => money(payFigures(slip).gross), 'sum'],
            edits && ['操作', ({ no, own }) => !own && link('核算', () => show('vPayEdit', no))],
          ],
          { none: people.length || myScope().all ? '该部门暂无员工' : NOT_HEAD },
        ),
      ),
      panel(totals(shown, '实发合计')),
      edits && panel(explanation.fields()),
      notes(
        '主管核算本部门员工工资，可逐个调整应发/扣款',
        `提交后生成「工资核算单」，审批链：${CHAIN}`,
        '核算通过后，工资页「一键发放」才可执行',
        '本月入职或离职的员工按在职的工作日计薪，入职日期以员工档案为准；未填日期的不折算，企业开通当月录入档案的那一天也不当作入职日期',
      ),
      actionBar(
        button('📥 导出工资表', () => exportSheet(sheet)),
        edits && button('📤 提交工资核算', () => explanation.submit(submitForApproval), 'main'),
      ),
    ]
  })
}

/**
 * Has the back end work out the chosen department's pay for the month; nothing is calculated here.
 * Both screens offer it, and both end up on vSalaryCalc with the slips loaded anew.
 */
function calculateByWork() {
  return saved(apiPost('/hr/pay/auto', { month: payrollMonth(), dept }), {
    done: ({ count }) => `已按考勤与工单自动核算 ${count} 人工资`,
    async next(named) {
      // Awaited first, so that the new figures are drawn before the warnings ask the user to check
      // them.
      await show('vSalaryCalc')
      // One line for each reason in LACKS that has names in the reply, the names joined before its
      // text; a reason that is absent or has an empty list adds nothing.
      const warnings = Object.entries(LACKS).flatMap(([why, text]) => {
        const names = named[why as keyof typeof LACKS]
        return names?.length ? `${names.join('、')} ${text}` : []
      })
      if (warnings.length) await say(`请核对\n${warnings.join('\n')}`)
    },
  })
}

/**
 * Sends only month, department and note. The figures in the dialog come from the reply, and dept
 * there is the reply's own, hiding the module's variable of the same name.
 */
function submitForApproval({ note }: { note: string }) {
  return saved(apiPost('/hr/pay/submit', { month: payrollMonth(), dept, note }), {
    async next({ no, dept, count, gross, cut, net, chain }) {
      await show('vSalary')
      const lines = `单号：${no}\n部门：${dept} ｜ ${count} 人\n应发 ${money(gross)} ｜ 扣缴 ${money(cut)} ｜ 实发 ${money(net)}\n\n审批链：${chain.join(' → ')}\n`
      myConfirm(
        '工资核算单已提交',
        html`<span class="lines">${lines}</span>${toned('核算通过后方可执行工资发放', 'gray')}`,
      )
    },
  })
}

/** What was counted, and beside it what was weighed or measured. */
function apart(made: Amount[]) {
  // Pieces and, say, kilograms cannot be added up, so the count is taken out for the headline
  // figure, 0 if there is none, and the other units stay a list.
  const all = together(made)
  const others = all.filter(({ unit }) => unit !== '件')
  return [all.find(({ unit }) => unit === '件')?.qty ?? 0, others] as const
}

export async function vAttendBoard() {
  const { people } = await loadCalculation()
  const shown = ofDept(people, dept)
  const [pieces, others] = apart(shown.flatMap(({ auto }) => auto.made))
  // 99,999 pieces are shown in full with the unit 件; from 100,000 the figure is given in 万. Number
  // and unit both depend on this, so they must switch together.
  const isMany = pieces >= 100_000
  const total = (key: 'days' | 'otH' | 'amount') => sum(shown, ({ auto }) => auto[key])
  // Piece workers get what they made, all others their days, overtime and leave. Absence is added
  // only if there was some: a missing of 0 leaves the 旷工 part out.
  const basis = ({ auto: { wt, made, days, otH, leaveH, missing } }: Person) =>
    wt === '计件'
      ? twoLines(`完成 ${amountsText(made)}`, isDemoCompany() ? `单价 ¥${PIECE_RATE}/件` : '按报工工资')
      : twoLines(
          `出勤 ${days} 天`,
          [`加班 ${otH}h`, `请假 ${leaveH}h`, ...(missing ? [`旷工 ${missing} 天`] : [])].join(' ｜ '),
        )
  drawPage(
    { back: backTo('返回核算', 'vSalaryCalc'), title: '考勤与工单数据', sub: subtitle(shown.length) },
    kpis(
      kpi('出勤合计', total('days'), '天', '计时工种累计'),
      kpi('加班合计', total('otH'), '小时', '按 1.5 倍计'),
      kpi(
        '计件完成',
        isMany ? inWan(pieces) : fmt(pieces),
        isMany ? '万件' : '件',
        dotted(others.length && `另有 ${amountsText(others)}`, '计件工种累计'),
      ),
      kpi('自动核算', ...inLargeUnit(total('amount')), '合计参考'),
    ),
    unsetWarning(shown),
    card('数据来源', table(shown, [...WHO, ['核算依据', basis], AMOUNT])),
    notes(
      ...(isDemoCompany()
        ? [
            '计时工种：按考勤出勤天数 × 日薪（月薪 ÷ 21.75）+ 加班 1.5 倍 − 请假扣减',
            `计件工种：按工单完成件数 × 计件单价（当前 ¥${PIECE_RATE}/件，可按工序配置）`,
          ]
        : [
            '计时工种：月薪 + 加班 1.5 倍 − 缺勤天数 × 日薪（月薪 ÷ 21.75）',
            `计件工种：按已确认报工的工资合计，工序未定单价的按 ¥${PIECE_RATE}/件`,
            '岗位名称含「操作工」「普工」「包装」的，以及有报工而未填月薪的按计件，其他按计时，可在员工档案中修改',
            '年假和调休不扣工资；工作日未打卡也未请假的按旷工扣，从不打卡的员工不计旷工',
            '加班已兑换调休的不再计薪',
            '发薪后报工、考勤、加班、月薪等有变动的，差额计入下一次工资',
          ]),
      '数据自动取自考勤表与生产工单，主管核对无误后提交核算单走审批',
    ),
    may('hr.edit') && people.length > 0 && actionBar(button('🧮 按此数据自动核算', calculateByWork, 'main')),
  )
}
