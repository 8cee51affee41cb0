/** Reporting a fault, assigning its repair, and the spare parts that repairs take. */
import { LEVELS } from '../../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../../api/equipment/states'
import { yuan, roundedYuan, sum } from '../../../../api/money'
import { button, card, panel, empty, facts, note } from '../../../kit/page'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { loadEmployees } from '../../../org/people/choices'
import { inTrade } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { rowOf } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { personChosen, personField } from '../../actions-and-people'
import { lineNote, missing, toLedger } from '../device-notes'
import { loadSpareUses, spareUseTable } from './spare-uses'
import { deviceName, deviceOf, DEVICES, SPARES } from '../records'

/**
 * Reports a fault for one device. The devices must be loaded before deviceOf can look up the id,
 * and the employees before personField can offer them.
 */
export async function vDevFix(id: string) {
  await ready([DEVICES], loadEmployees())
  const { name } = deviceOf(id)
  const report = form({
    fault: field.text('故障描述', {
      hint: inTrade('如 输纸卡顿、异响', '如 送料卡顿、异响'),
      required: '请填写故障描述',
      max: 200,
    }),
    level: field.one('故障级别', LEVELS, { value: '中', required: true }),
    by: personField('报修人'),
  })
  // The person is taken out of the values because the field holds a choice, while the request
  // needs a name and an account id. personChosen splits the choice into these two.
  const view = report.view('提交报修', ({ by, ...values }) => {
    // Renamed to reporter, since name already stands for the device and is used in the message
    // below.
    const { name: reporter, userId } = personChosen(by)
    return saved(apiPost('/device/repair/report', { id, ...values, by: reporter, byId: userId }), {
      alert: true,
      // The order number comes from the answer, so this text can only be put together once the
      // report has been accepted.
      done: (reported) =>
        `报修已提交\n单号：${reported.fid}\n设备：${name}\n故障：${values.fault}\n级别：${values.level}${lineNote(reported, '\n\n')}`,
      next: () => show('vDevices'),
    })
  })
  drawPage({ back: toLedger(), title: '🛠 设备报修', sub: `${id} · ${name}` }, panel(view))
}

/**
 * Assigns a person, and if wanted a spare part, to an open repair. Both early returns come before
 * the form is built, so the code after them can rely on a repair that exists, is open and may be
 * edited by this user.
 */
export async function vFixAssign(id: string) {
  // The mirrors are only waited for. The first result is that of rowOf, which is the repair
  // itself.
  const [repair] = await ready([DEVICES, SPARES], rowOf('repairs', id), loadEmployees())
  if (!repair) return missing('报修单不存在')
  // Where there is nothing to assign, the device's history shows what became of the repair.
  if (!REPAIR_STATES[repair.st].open || !may('device.edit')) return show('vEquipDetail', repair.dev)
  // Each choice pairs the sku, which is what gets sent, with a label showing specification, stock
  // and price, so the stock can be judged before a quantity is entered.
  const parts = SPARES.map(
    ({ sku, name, spec, qty, unit, price }) =>
      [sku, `${name}（${spec} · 库存 ${qty} ${unit} · ${yuan(price)}）`] as const,
  )
  // The form starts from what the repair already holds. Because of ??, a stored estimate of 0
  // hours stays 0, and the default of 2 applies only where there is none.
  const assignment = form({
    person: personField('维修人', repair.assigneeId, { isAsked: true }),
    estH: field.number('预计工时（小时）', { value: repair.estH ?? 2, min: 0 }),
    sku: field.select('领用备件', parts, { none: '— 不使用备件 —' }),
    qty: field.number('备件数量', { value: 1, min: 0 }),
  })
  // The defaults stand in for fields that were left empty, so the request carries a number or a
  // text for each of them.
  const view = assignment.view('确认指派', ({ person, estH = 0, sku = '', qty = 0 }) => {
    const { name: assignee, userId: assigneeId } = personChosen(person)
    // Without a chosen part the lookup finds nothing, and the message then says nothing about
    // parts or stock.
    const part = SPARES.by('sku').get(sku)
    // The cost is quantity times price: 3 pieces at 12 yuan make 36. The remaining stock is passed
    // in from the answer instead of being subtracted here, as others may have taken parts since
    // the page was loaded.
    const taken = (left?: number) =>
      part ? `\n备件：${part.name} ×${qty}（${roundedYuan(qty * part.price)}）\n剩余库存 ${left}` : ''
    return saved(apiPost('/device/repair/assign', { id, assignee, assigneeId, estH, sku, qty }), {
      alert: true,
      done: ({ left }) =>
        `已指派\n单号：${id}\n设备：${deviceName(repair)}\n维修人：${assignee}\n预计工时：${estH}h${taken(left)}`,
      next: () => show('vDevices'),
    })
  })
  drawPage(
    { back: toLedger(), title: '🧑‍🔧 维修指派', sub: `${id} · ${deviceName(repair)}` },
    panel(facts(['故障描述', repair.fault], ['故障级别', `${repair.level} 级`])),
    panel(view),
  )
}

/**
 * The limit is exclusive: 4 is low, 5 is not. The tile and the red figures in the table both use
 * this test, so they agree with each other.
 */
const isLow = ({ qty }: { qty: number }) => qty < 5

/**
 * Shows the stock with its totals, and below it what repairs have taken. The total value adds up
 * quantity times price over all parts and is formatted once at the end, while each row formats its
 * own amount.
 */
export async function vSpares() {
  const [uses] = await ready([SPARES], loadSpareUses())
  drawPage(
    { back: toLedger(), title: '📦 维修备件库存', sub: '备件台账 · 领用消耗' },
    kpis(
      kpi('备件种类', SPARES.length, '种', '在册备件'),
      kpi('库存总量', fmt(sum(SPARES, ({ qty }) => qty)), '件', '可用数量'),
      kpi('库存金额', roundedYuan(sum(SPARES, ({ qty, price }) => qty * price)), '', '占用资金'),
      kpi('低库存', SPARES.filter(isLow).length, '种', '建议补货', 'wn'),
    ),
    card(
      '备件台账',
      table(
        SPARES,
        [
          ['编码', ({ sku }) => sku],
          ['备件名称', ({ name }) => name, 'name'],
          ['规格', ({ spec }) => spec],
          ['库位', ({ loc }) => loc],
          ['库存', (spare) => toned(`${spare.qty} ${spare.unit}`, isLow(spare) && 'red'), 'n'],
          ['单价', ({ price }) => yuan(price), 'n'],
          ['金额', ({ qty, price }) => roundedYuan(qty * price), 'sum'],
        ],
        {
          none: empty(
            '暂无备件，系统不提供备件录入',
            may('wms.view') && [
              note('备件可作为物料在仓库登记出入库'),
              button('出入库管理', to('vWInOut'), 'small main'),
            ],
          ),
        },
      ),
    ),
    card('领用记录', spareUseTable(uses, '暂无领用')),
  )
}
