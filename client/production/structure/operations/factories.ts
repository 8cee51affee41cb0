/** The factory tree, and what a line's operations cost. */
import { PLANNING } from '../../../../api/production/duties'
import { yuan, sum, unitYuan } from '../../../../api/money'
import type {
  Factory,
  FactoryLine,
  FactoryWorkshop,
  Level,
  LineCosts,
} from '../../../../api/production/structure/factories'
import { unitCostOf } from '../../../../api/production/structure/factory-rules'
import {
  html,
  facts,
  spread,
  stack,
  actions,
  adding,
  button,
  link,
  ways,
  card,
  panel,
  empty,
} from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { tags, toned, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { begunBy, may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { note } from '../layout'
import { addOperation, editOperation, openNodeForm, toTree } from './factory-forms'
import { offerIndustries } from './industries'

/**
 * Fetches the whole tree and the electricity price in one reply, then draws one card for each
 * factory. The price is handed down from here through the workshops to the lines, so the unit
 * costs on the page all rest on the same figure.
 */
export async function vFactories() {
  const [{ factories, energy_price: price }] = await ready([], apiGet('/fac/tree'))
  drawPage(
    {
      back: backTo('返回 MES 生产', 'vMes'),
      title: '🏭 工厂与产线',
      sub: `${factories.length} 个厂区 · 电价 ${yuan(price)}/kWh`,
    },
    may(PLANNING) && [
      adding('＋ 添加工厂', () => openNodeForm({ level: 'factory' })),
      ways(button('⚡ 设电价', () => setKwhPrice(price))),
    ],
    factories.length
      ? factories.map((factory) => factoryCard(factory, price))
      : panel(
          empty(
            html`<b>还没有工厂</b>${begunBy(PLANNING, '先添加工厂，再往下建车间 · 产线 · 工序')}`,
            undefined,
            '🏭',
          ),
        ),
  )
}

/**
 * Draws one factory with its workshops nested inside. The link below them passes the factory's id
 * to the dialog, which is how a new workshop gets its parent.
 */
function factoryCard(factory: Factory, price: number) {
  const { id, name, addr, workshops } = factory
  // Operations belong to lines, so the lines of all workshops are put into one list before
  // counting. Two workshops whose lines hold 3, 2 and 4 operations show 9.
  const operations = sum(
    workshops.flatMap(({ lines }) => lines),
    ({ ops }) => ops.length,
  )
  return card(
    name,
    stack(
      note(html`${workshops.length} 车间 · ${operations} 工序${addr && ` · ${addr}`}`),
      workshops.map((workshop) => workshopBranch(workshop, price)),
      may(PLANNING) && link('＋ 添加车间', () => openNodeForm({ level: 'workshop', factory_id: id })),
    ),
    changers('factory', factory),
  )
}

/**
 * The middle level of the tree: it passes the price on to its lines and gives its own id to the
 * dialog for a new line.
 */
function workshopBranch(workshop: FactoryWorkshop, price: number) {
  const { id, name, lines } = workshop
  return html`<div class="stacked plant-branch">
    ${spread(html`<b>${name}</b>`, changers('workshop', workshop))}
    ${lines.length > 0 && rows(lines, (line) => lineRow(line, price))}
    ${may(PLANNING) && link('＋ 添加产线', () => openNodeForm({ level: 'line', workshop_id: id }))}
  </div>`
}

function lineRow({ id, name, ops }: FactoryLine, price: number) {
  // Adds up what one piece costs in each operation at the given price: 1.2 and 0.3 make 1.5. The
  // starting 0 is needed because `reduce` without one throws on a line that has no operations yet.
  const cost = ops.reduce((total, op) => total + unitCostOf(op, price).unit, 0)
  // A line without operations shows only their number, as a cost of zero would look like a real
  // result.
  return row({
    title: name,
    text: `${ops.length} 道工序${ops.length ? ` · 单件 ${unitYuan(cost)}` : ''}`,
    // The name goes along with the id because the line's page takes its title from this argument,
    // not from the reply it loads.
    open: () => show('vLineOps', id, name),
  })
}

/**
 * The edit and delete buttons that factories and workshops share. Passing both the id and the node
 * makes the dialog an edit: the id tells the server what to change, the node fills the fields.
 * Without the planning right the result is `false` and no buttons are given.
 */
function changers(level: 'factory' | 'workshop', node: Factory | FactoryWorkshop) {
  return (
    may(PLANNING) &&
    tags(
      button('改', () => openNodeForm({ level, id: node.id }, node), 'small'),
      button('删', () => deleteNode(level, node.id), 'small danger'),
    )
  )
}

/**
 * Serves each level of the tree, including single operations from a line's page. The question
 * names the nodes below because they are deleted too; unless it is confirmed, no request is sent.
 */
async function deleteNode(level: Level, id: number) {
  if (!(await ask('确定删除？下级内容会一并删除'))) return
  await saved(apiPost('/fac/del', { level, id }), { done: '已删除', next: toTree })
}

function setKwhPrice(now: number) {
  // The price must be above 0. It is sent together with the month it starts from, and earlier
  // months keep being reckoned at the price they had.
  const entry = form({
    price: field.number('电价（元/kWh）', { value: now, required: true, above: 0 }),
    from: field.fromMonth('更早月份的能耗和成本仍按原来的电价计'),
  })
  entry.sheet('设电价', '保存', (price) => saved(apiPost('/fac/energy', price), { done: '已保存' }))
}

/**
 * Shows one line with its costs. Unlike in the tree, the total comes from the server with the
 * reply and isn't added up here. The default name serves as the title when the page is opened with
 * an id alone.
 */
export async function vLineOps(lineId: number, name = '产线') {
  const [{ ops, total, energy_price: price }] = await ready([], apiGet(`/fac/cost?line_id=${lineId}`))
  const offerOperations = () =>
    offerIndustries({
      title: '选行业，生成该产线的工序',
      // The chosen industry's code goes out with this line's id, so the operations are generated
      // for this line.
      apply: (code) => apiPost('/fac/op/apply', { line_id: lineId, code }),
    })
  const summary = stack(
    facts(
      ['材料', yuan(total.mat)],
      ['能耗', yuan(total.en)],
      ['人工', yuan(total.lab)],
      ['损耗', yuan(total.loss)],
    ),
    html`<b>单件总成本 ${yuan(total.unit)}</b>`,
  )
  drawPage(
    {
      back: backTo('返回工厂', 'vFactories'),
      title: html`➡️ ${name}`,
      sub: `${ops.length} 道工序 · 电价 ${yuan(price)}/kWh`,
    },
    may(PLANNING) &&
      actions(
        button('＋ 工序', () => addOperation(lineId), 'main'),
        button('📦 套行业', offerOperations),
      ),
    ops.length > 0 && card('成本汇总（每件）', summary),
    rows(
      ops,
      operationRow,
      empty(html`<b>还没有工序</b>${begunBy(PLANNING, '点「套行业」按行业一键生成，或手动添加')}`),
    ),
  )
}

function operationRow(op: LineCosts['ops'][number]) {
  // An operation without an input material shows a dash. Otherwise name, quantity, unit and price
  // are joined, so 2 kg of 白卡纸 begins as `白卡纸 2kg @`.
  const input = op.mat_in ? `${op.mat_in} ${op.mat_in_qty}${op.mat_in_unit} @${yuan(op.mat_price)}` : '—'
  const buttons = [
    button('编辑', () => editOperation(op), 'small'),
    button('删', () => deleteNode('op', op.id), 'small danger'),
  ]
  return row({
    icon: op.seq,
    title: op.name,
    text: [
      ...(op.equip ? [`设备：${op.equip}`] : []),
      `投入：${input}`,
      `产出：${op.mat_out && `${op.mat_out} `}${op.mat_out_qty}${op.mat_out_unit}`,
      `损耗 ${op.loss_rate}% · 能耗 ${op.energy_kwh}kWh · 人工 ${op.man_hours}h@${yuan(op.man_rate)}`,
      `材料${yuan(op.c_mat)} 能耗${yuan(op.c_energy)} 人工${yuan(op.c_labor)} 损耗${yuan(op.c_loss)}`,
    ],
    end: toned(yuan(op.c_unit), 'blue'),
    buttons: may(PLANNING) ? buttons : undefined,
  })
}
