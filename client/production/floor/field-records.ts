/** Field operations: asking for material, noting goods in and out, and the day's work log. */
import { yuan } from '../../../api/money'
import type { FieldKind, FieldRecord, NewFieldRecord } from '../../../api/production/floor/field-records'
import type { Decision } from '../../../api/production/floor/reports'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { callout, card, sideBySide, dotted, toast } from '../../kit/page'
import { chips } from '../../kit/choices'
import { fmt, row } from '../../kit/records'
import { field, form } from '../../kit/form'
import { inTrade, SAMPLE_MATERIAL, worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { loadLists } from '../../shell/requests/mirrors'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw, drawPage, here, show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { WAREHOUSES, WSTOCK, usableStock, usableStores } from '../../warehouse/stock/records'
import { askForOrder, askWhoReturns } from '../../warehouse/stock/wanted'
import { skuMeant } from '../goods'
import { ownAndWaiting } from './own-and-waiting'
import { decidedTag, decisionButtons, enteredAt } from './labels'
import { waitingKey } from './record-keys'

/**
 * Serves four kinds of record from one screen, with the words for each kept here. `vFieldOps`
 * settles the kind, builds the matching form once and gives it `opsSave`; the form checks its
 * input and calls that with the record and a way to empty itself. Goods records first find out
 * which stock item is meant and ask what it is for, and may stop at either point. The lists below
 * the form show the user's own records and those waiting for a decision.
 */
const KINDS = {
  pick: { title: '📦 领料申请', send: '提交领料申请', note: '用途 / 工单号', label: '📦 领料' },
  in: { title: '📥 入库登记', send: '登记入库', note: '来源 / 送货单号', label: '📥 入库' },
  out: { title: '📤 出库登记', send: '登记出库', note: '领用部门 / 单号', label: '📤 出库' },
  log: { title: '📝 工作日志', send: '记录今天的工作', note: '', label: '📝 日志' },
} satisfies Record<FieldKind, object>

/** The kind that was last shown. */
let openKind: FieldKind = 'pick'

export async function vFieldOps(asked?: FieldKind | '') {
  // `||` and not `??`, since an empty text must also fall back to the kind shown last.
  openKind = asked || openKind
  // A copy for this opening: its closures keep their kind even after a later opening has changed
  // `openKind`.
  const kind = openKind

  const lists = ownAndWaiting<FieldRecord>(
    (query) => apiGet(`/ops/list?${query}`),
    { title: '我的今日记录', none: '今天还没有记录', draw: ownRow },
    { title: '待处理（领料/出入库）', none: '没有待处理', draw: waitingRow },
  )
  const opsSave: Save = (record, clear) =>
    saved(apiPost('/ops/save', record), {
      done: kind === 'log' ? '已记录' : '已提交，等主管处理',
      // Empties the form before drawing, so that the new drawing already shows it empty.
      next: () => (clear(), redraw()),
    })
  // `report` is no kind of record but leads to another screen, so it is added apart from `KINDS`.
  const ways = [
    ...Object.entries(KINDS).map(([key, { title }]) => [key as FieldKind, title] as const),
    ['report', '✍️ 生产报工'] as const,
  ]
  // Built outside the drawing function, so that drawing again reuses the form with what has been
  // typed. Choosing another kind opens the screen anew and so gets a new form.
  const entry = kind === 'log' ? logForm(opsSave) : goodsForm(kind, opsSave)

  // Without the right to edit, the choice of kinds and the form are left out, while the lists
  // remain.
  drawPage(() => [
    { title: '现场作业', sub: '领料 · 入库 · 出库 · 工作日志，说一句话也能办' },
    callout('💡 对 AI 助手说「我要领原材料」「今天干了什么」也能直接到这里'),
    may('mes.edit') && [
      chips(ways, kind, (way) => (way === 'report' ? show('vReport') : show('vFieldOps', way))),
      card(KINDS[kind].title, entry()),
    ],
    lists(),
  ])
  // The stock only gives suggestions and names, so the form doesn't wait for it.
  if (kind !== 'log') void here(loadLists(WSTOCK, WAREHOUSES))
}

/**
 * Each form decides what `clear` empties: the log resets everything, the goods form keeps unit and
 * store for the next entry.
 */
type Save = (record: NewFieldRecord, clear: () => void) => Promise<unknown>

function logForm(save: Save) {
  const log = form({
    note: field.text('今天做了什么', {
      lines: 4,
      max: 1000,
      hint: worded('今天做了什么？例如：上午领了2卷铜版纸，下午完成印刷5万张，机器换卷1次'),
    }),
    hours: field.number('工时', { hint: '工时(小时)', min: 0 }),
  })
  return () =>
    log.view(KINDS.log.send, ({ note, hours = 0 }) =>
      note ? save({ kind: 'log', note, hours }, log.reset) : toast('请填写今天做了什么', false),
    )
}

function goodsForm(kind: FieldKind, save: Save) {
  const stocked = (name: string) => WSTOCK.by('name').get(name)
  // The name for which unit and store were last filled in. Without it, any change to another field
  // would overwrite a unit that the user had corrected by hand.
  let named = ''
  const goods = form(
    {
      mat_name: field.text('物料名称', {
        hint: `物料名称，如 ${SAMPLE_MATERIAL}（可从下拉选）`,
        max: 100,
        // Functions here and at the store's note, since the stock and the warehouses may arrive
        // after the form is drawn. Where a stock row has no `usable`, its `qty` stands in.
        suggest: () =>
          WSTOCK.map(
            ({ name, sku, qty, usable = qty, unit }) => [name, `${sku} 库存 ${fmt(usable)}${unit}`] as const,
          ),
      }),
      qty: field.number('数量', { hint: '数量', min: 0 }),
      unit: field.text('单位', { value: inTrade('卷', '件'), max: 20 }),
      wh: field.text('仓库', {
        value: RAW_STORE,
        max: 40,
        suggest: usableStores,
        // Only the lookup is in capitals; the draft keeps what was typed.
        note: () => WAREHOUSES.by('id').get(goods.draft.wh.toUpperCase())?.name,
      }),
      price: field.number('单价', {
        hint: '单价（元，选填）',
        note: '填了自动算金额',
        min: 0,
        when: () => kind !== 'pick',
      }),
      note: field.text('备注', { hint: `${KINDS[kind].note}（选填）`, max: 200 }),
    },
    // A material from the stock brings its own unit, since the booking counts in that one.
    ({ mat_name }) => {
      if (mat_name === named) return
      named = mat_name
      const unit = stocked(mat_name)?.unit
      // Incoming goods take over just the unit, as their store is the user's choice. Material
      // going out also moves the store to where it lies. A name the stock doesn't know leaves both
      // alone.
      if (unit) goods.set(kind === 'in' ? { unit } : { unit, wh: storeOf(mat_name) })
    },
  )
  async function send(values: typeof goods.draft) {
    if (!values.mat_name) return toast('请填写物料名称', false)
    // Stops an empty quantity and 0 alike.
    if (!values.qty) return toast('请填写数量', false)
    const sku = await skuMeant(values.mat_name)
    // Undefined ends the sending with the form left as it is. Any other falsy `sku` goes on, but
    // no question is asked for it.
    if (sku === undefined) return
    const ask = kind === 'in' ? askWhoReturns : askForOrder
    const answers = sku
      ? await ask(sku, { qty: values.qty, unit: values.unit }, values.note || KINDS[kind].label)
      : {}
    // Falsy answers end it as well; the empty object used without a `sku` is truthy and passes.
    if (!answers) return
    // An answered `rel` takes the place of the typed note, which is only the default for
    // undefined. The other answers are spread last below, so they win over the form's values.
    const { rel: note = values.note, ...own } = answers
    await save({ kind, ...values, sku, note, ...own }, () =>
      goods.set({ mat_name: '', qty: undefined, price: undefined, note: '' }),
    )
  }
  const laidOut = () => [
    goods.fields('mat_name'),
    sideBySide(goods.fields('qty', 'unit', 'wh', 'price')),
    goods.fields('note'),
  ]
  return () => goods.view(KINDS[kind].send, send, { laidOut })
}

/** Where a material lies: in the raw store, or else in the first other one that has any. */
function storeOf(name: string) {
  // The line store and rows without any quantity don't count: with 0 in the raw store and 30 in
  // another, the other one is chosen. A material held nowhere falls back to the raw store.
  const held = usableStock().filter((row) => row.name === name && row.qty > 0 && row.wh !== LINE_STORE)
  return held.some(({ wh }) => wh === RAW_STORE) ? RAW_STORE : (held[0]?.wh ?? RAW_STORE)
}

/** The amount, or the lock in its place for who may not see it. */
function amountOf({ amount }: FieldRecord, lock: string) {
  // Undefined is tested first, because it means hidden, whereas 0 means there is no amount to
  // show. Comparing undefined with 0 would give false and lose the lock.
  return amount === undefined ? lock : amount > 0 && yuan(amount)
}

/**
 * A log has no material, so its note moves up into the title and its hours take the place of the
 * amount.
 */
function ownRow(record: FieldRecord) {
  const { id, kind, mat_name, qty, unit, note, hours, status } = record
  const isLog = kind === 'log'
  const at = enteredAt(record)
  return row({
    key: id,
    title: `${KINDS[kind].label} · ${isLog ? note : `${mat_name} ${fmt(qty)} ${unit}`}`,
    text: isLog ? dotted(at, hours && `${hours}h`) : dotted(at, note, amountOf(record, '🔒 金额隐藏')),
    end: decidedTag(status),
  })
}

function waitingRow(record: FieldRecord) {
  const { id, user_name, kind, mat_name, qty, unit, wd, hm, note } = record
  // Only the id and the decision are sent; whatever isn't 'pass' is reported as rejected.
  const opsHandle = (action: Decision['action']) =>
    saved(apiPost('/ops/handle', { id, action }), { done: action === 'pass' ? '已处理' : '已驳回' })
  return row({
    key: waitingKey(id),
    title: `${user_name} · ${KINDS[kind].label} · ${mat_name} ${fmt(qty)}${unit}`,
    text: dotted(`${wd} ${hm}`, note, amountOf(record, '🔒')),
    buttons: decisionButtons('处理', opsHandle),
  })
}
