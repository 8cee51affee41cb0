/** The screen of the device's own register of contracts. */
import { sum, yuan } from '../../../../api/money'
import { DUE_DAYS, isDueSoon } from '../../../../api/sales/customers/contract-rules'
import { adding, button, card, spread, dotted, toast } from '../../../kit/page'
import { ymd } from '../../../kit/dates'
import { ask } from '../../../kit/dialogs'
import { kpi, kpis, tag, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { worded } from '../../../shell/words/industry-words'
import { drawPage, to, show } from '../../../shell/routing/routing'
import { companysOwn, onlyHere, remove } from '../../../shell/storage/only-here'
import {
  CONTRACTS,
  daysOf,
  daysToEnd,
  hasEnded,
  isCarriedOut,
  REGISTER_STATES,
  REGISTER_TYPES,
  type Registered,
  shownDay,
} from './register-rows'

/**
 * The page is given as a function that reads the register when it runs, so another drawing shows
 * what was added, moved on or deleted since.
 */
export function vContractHome() {
  drawPage(() => {
    const running = CONTRACTS.filter((contract) => isCarriedOut(contract))
    // Counted among the running contracts, so one that is finished or over doesn't raise it.
    const due = running.filter((contract) => isDueSoon(daysToEnd(contract))).length
    // The fourth tile has two uses: the number due soon while there are some, and otherwise the
    // number that have ended.
    return [
      {
        back: ['返回', () => show('vMine')],
        title: '📄 合同管理',
        sub: '客户 · 金额 · 到期',
        tools: onlyHere(),
      },
      companysOwn('📑 公司合同台账', to('vContracts')),
      kpis(
        kpi('合同总数', CONTRACTS.length),
        kpi('合同总额', yuan(sum(CONTRACTS, ({ amt }) => amt))),
        kpi('执行中', running.length),
        due ? kpi('临期(≤30天)', due, '', '', 'dn') : kpi('已到期', CONTRACTS.filter(hasEnded).length),
      ),
      adding('＋ 新增合同', vContractNewDlg),
      card('合同清单', rows(CONTRACTS, contractRow, '暂无合同')),
    ]
  })
}

/**
 * The button that moves the contract on stands out while it is running and its end is near. Days
 * past the end are negative and count as near too; without an end the number is NaN, the
 * comparison is false and the button stays plain.
 */
function contractRow(contract: Registered) {
  const { name, code, cus, type, amt, sign, due, st, note } = contract
  const { signed, end } = daysOf(contract)
  return row({
    title: name,
    mark: stateTag(contract),
    text: [
      dotted(code, cus, worded(type)),
      spread(yuan(amt), `签 ${shownDay(sign, signed)} ～ 到期 ${shownDay(due, end)}`),
      note && `备注 ${note}`,
    ],
    buttons: [
      button(
        REGISTER_STATES[st].next[0],
        () => toNextState(contract),
        REGISTER_STATES[st].running && daysToEnd(contract) <= DUE_DAYS ? 'small main' : 'small',
      ),
      button('删除', () => deleteContract(contract), 'small danger'),
    ],
  })
}

/**
 * The end goes before the written state: a contract still marked 执行中 whose last day has passed is
 * tagged 已到期. One marked 已完成 keeps its tag whatever the date, because it is neither running nor
 * expired by its state.
 */
function stateTag(contract: Registered) {
  const { running, tone } = REGISTER_STATES[contract.st]
  if (hasEnded(contract)) return tag('已到期', 'red')
  return running && daysToEnd(contract) <= DUE_DAYS ? tag('⚠ 临期', 'red') : tag(contract.st, tone)
}

/**
 * The next state follows from the entry the register holds now, not from the one the button was
 * drawn with; if it holds none, nothing changes. 执行中 goes to 已完成, and both other states go back to
 * 执行中. Reopening doesn't move the end, so a contract past it is still tagged 已到期.
 */
function toNextState(contract: Registered) {
  const held = CONTRACTS.now(contract)
  if (held) held.st = REGISTER_STATES[held.st].next[1]
  CONTRACTS.save()
}

async function deleteContract(contract: Registered) {
  if (await ask('删除该合同？')) remove(CONTRACTS, contract)
}

/**
 * Both days are free text, so that 12-20 or plain words can be entered. They are stored as typed,
 * and daysOf makes whole days of them when they are shown or counted.
 */
function vContractNewDlg() {
  const entry = form({
    name: field.text('合同名称', { hint: worded('如 春联印刷合同'), required: '请填合同名称', max: 100 }),
    cus: field.text('客户', { hint: '客户名称', max: 100 }),
    type: field.select(
      '类型',
      REGISTER_TYPES.map((type) => [type, worded(type)] as const),
      { value: REGISTER_TYPES[0], required: true },
    ),
    amt: field.amount('金额(元)', { hint: '0', min: 0 }),
    sign: field.text('签订日', { value: ymd(), hint: '11-10', max: 20 }),
    due: field.text('到期日', { hint: '12-20', max: 20 }),
    note: field.text('备注', { hint: '可选', max: 200 }),
  })
  entry.sheet(
    '＋ 新增合同',
    '新增',
    ({ cus, amt = 0, sign, due, ...typed }, box) => {
      // One more than the highest number, not the length of the list: with 3 and 2 left after a
      // deletion the next is 4, where counting would give 3 again. The 0 makes an empty register
      // start at 1.
      const no = Math.max(0, ...CONTRACTS.map((each) => each.no)) + 1
      // Put in front, since the register has its newest first. The code isn't just a label: daysOf
      // reads the day of entry from its eight digits to find the year of days typed without one.
      // An end left empty becomes 暂无, which holds no day, so such a contract is neither near its
      // end nor past it.
      CONTRACTS.unshift({
        ...typed,
        no,
        code: `HT-${ymd().replaceAll('-', '')}-${String(no).padStart(3, '0')}`,
        cus: cus || '-',
        amt,
        sign,
        due: due || '暂无',
        st: '执行中',
      })
      // Closes whether or not the device keeps the entry; just the message of success depends on
      // that.
      box.close()
      // The list itself tells when the device doesn't take it.
      if (CONTRACTS.save() === 'kept') toast('已新增')
    },
    { as: 'box' },
  )
}
