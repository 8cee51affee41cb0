/** Known faults with their causes and remedies. */
import { editOf } from '../../../../api/edits'
import { LEVELS } from '../../../../api/equipment/devices/rules'
import type { Stored } from '../../../../api/records'
import { html, button, card, empty } from '../../../kit/page'
import { asOptions, chips, search } from '../../../kit/choices'
import { ask, askText } from '../../../kit/dialogs'
import { kpi, kpisInLine, tag, row, rows } from '../../../kit/records'
import { addingBelow, field, form } from '../../../kit/form'
import { asStored, isFound } from '../../../shell/words/demo-words'
import { worded } from '../../../shell/words/industry-words'
import { begunBy, may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { onReload } from '../../../shell/storage/lists'
import { act } from '../../actions-and-people'
import { toHome } from '../device-notes'
import { FAULT_KNOWLEDGE } from '../records'

type Entry = Stored<'faultKnowledge'>

/**
 * Both filters live in the module and not in vFaultKB, so a visitor who leaves the screen and
 * comes back finds the same search and category. They last until the reload callback empties them
 * together.
 */
let searched = ''
let shownCategory = ''
onReload(() => (searched = shownCategory = ''))

/**
 * Loads the entries, builds the form for a new one once, and then hands drawPage a function, so
 * that each redraw works out the list again from the stored entries and the two filters. Keep the
 * form outside that function: creating it inside would start a new form with each redraw.
 */
export async function vFaultKB() {
  await ready([FAULT_KNOWLEDGE])
  const fresh = form({
    cat: field.text('设备分类', { value: asStored('印刷机'), max: 40 }),
    fault: field.text('故障现象', { hint: worded('如：墨辊压力异常'), required: '请填写故障现象', max: 200 }),
    cause: field.text('可能原因', { hint: worded('如：墨辊老化'), max: 500 }),
    solution: field.text('处理方案', { hint: worded('如：校准压力并更换墨辊'), max: 500 }),
    level: field.one('严重等级', LEVELS, { value: '中', required: true }),
  })
  const adding = fresh.view('＋ 添加知识条目', (values) =>
    saved(apiPost('/device/knowledge/save', values), { alert: true, done: '已添加知识条目' }),
  )

  // What is being typed is kept apart from what is searched for. Only Enter or the button copies
  // typed into searched, so choosing a category halfway through a word still filters by the last
  // search that was carried out.
  let typed = searched
  const find = () => (searched = typed)
  drawPage(() => {
    // toReversed makes a copy, so the stored order stays as it is while the last entry comes first
    // on the screen.
    const all = FAULT_KNOWLEDGE.toReversed()
    // The categories come from all entries and not from the filtered ones, so the other chips stay
    // available after one has been chosen.
    const cats = [...new Set(all.map(({ cat }) => cat))]
    const shown = all.filter(
      ({ cat, fault, cause, solution }) =>
        (!shownCategory || cat === shownCategory) && isFound(searched, fault, cause, solution),
    )
    // The first choice has an empty value, which the filter above takes as no restriction by
    // category.
    const filters = [['', '全部'] as const, ...asOptions(cats)]
    return [
      { back: toHome(), title: '📚 故障知识库', sub: '常见故障 · 原因 · 处理方案' },
      kpisInLine(
        kpi('知识条目', all.length, '条', '累计'),
        kpi('覆盖分类', cats.length, '类', '设备类型'),
        kpi('当前筛选', shown.length, '条', shownCategory || '全部'),
      ),
      html`<div class="search-line" @keydown=${({ key }: KeyboardEvent) => key === 'Enter' && find()}>
        ${search(typed, '搜索故障/原因/方案', (text) => (typed = text))}${button('搜索', find)}
      </div>`,
      chips<string>(filters, shownCategory, (cat) => (shownCategory = cat)),
      rows(shown, entryRow, empty('无匹配条目', all.length ? undefined : begunBy('device.edit'))),
      may('device.edit') && [addingBelow('＋ 新增知识'), card('新增知识', adding)],
    ]
  })
}

/**
 * Levels other than 高 and 中 get the green tag. An entry without a cause or solution shows 待补充 in
 * its place.
 */
function entryRow(entry: Entry) {
  const { fault, level, cat, cause, solution } = entry
  return row({
    title: fault,
    mark: tag(level, level === '高' ? 'red' : level === '中' ? 'amber' : 'green'),
    text: [cat, `原因：${cause || '待补充'}`, `方案：${solution || '待补充'}`],
    buttons: may('device.edit') && [
      button('✏️ 编辑', () => editEntry(entry), 'small'),
      button('🗑 删除', () => deleteEntry(entry), 'small danger'),
    ],
  })
}

/**
 * The order here is the order of the questions in editEntry. The level isn't among them, so
 * editing leaves it out.
 */
const ASKED = [
  ['cat', '设备分类'],
  ['fault', '故障现象'],
  ['cause', '可能原因'],
  ['solution', '处理方案'],
] as const

async function editEntry({ id, cat, fault, cause, solution }: Entry) {
  const before = { cat, fault, cause, solution }
  // The answers go into a copy, because editOf needs the values from before the edit as well as
  // the new ones.
  const now = { ...before }
  for (const [name, label] of ASKED) {
    const answer = await askText(label, now[name])
    // Cancelling any of the four questions drops the earlier answers too, since nothing is sent
    // until the loop has ended.
    if (answer === null) return
    // A blank answer keeps the former text: three spaces trim to nothing, and the old value stays.
    now[name] = answer.trim() || now[name]
  }
  await act(apiPost('/device/knowledge/save', { id, ...editOf<typeof now>(before, now) }))
}

async function deleteEntry({ id }: Entry) {
  if (await ask('确认删除该知识条目？')) await act(apiPost('/device/knowledge/del', { id }))
}
