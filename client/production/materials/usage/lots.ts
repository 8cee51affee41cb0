/** Batches of raw material by their remaining shelf life, and their disposal. */
import { sum } from '../../../../api/money'
import type { Disposal, Lot } from '../../../../api/production/materials/usage/lots'
import { LOT_STATES } from '../../../../api/production/states'
import { html, actions, button, step, callout, card, panel, empty, facts, notes } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { kpi, kpis, tag, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { MATERIALS } from '../../../warehouse/materials/records'
import { amount } from '../../../warehouse/stock/goods-and-papers'
import { placeOf, WAREHOUSES } from '../../../warehouse/stock/records'
import { headed, masterPrice, money, nameCell, priced, toMaster } from '../figures-and-marks'

/**
 * The first word of a pair is the value sent as way and the second its label. vLotDeal names some
 * of these values literally, for its preset and its notice on returns, so they must change
 * together.
 */
const WAYS = [
  ['优先投产', '优先投产（安排工单消耗）'],
  ['降价使用', '降价使用（让步接收）'],
  ['退货', '退回供应商'],
  ['报废', '报废处理'],
] as const

export async function vLotExpiry() {
  const [lots] = await ready([MATERIALS, WAREHOUSES], apiGet('/lot/list'))
  // Counts by the state that came with the lot, not by its days left.
  const count = (wanted: Lot['st']) => lots.filter(({ st }) => st === wanted).length
  const [near, expired] = [count('临期'), count('过期')]
  // The state decides who is listed and the sign of left decides the wording: -3 reads as 3 days
  // past, while 0 still reads as 0 days left.
  const unusual = lots
    .filter(({ st }) => LOT_STATES[st].unusual)
    .map(({ name, no, left }) => `${name}（${no}，${left < 0 ? `已过 ${-left} 天` : `剩 ${left} 天`}）`)
  // Red below 0, amber from 0 to 30, no tone from 31 on.
  const remaining = ({ left }: Lot) =>
    left < 0 ? toned(`已过 ${-left} 天`, 'red') : toned(`${left} 天`, left <= 30 && 'amber')
  // A lot with quantity 0 is left out of the first tile and adds nothing to the value, yet keeps
  // its row in the table. Disposal is offered where there is quantity left, the state is unusual
  // and the user may edit the warehouse.
  drawPage(
    { back: toMaster(), title: '⏳ 原料保质期预警', sub: '批次临期 · 过期处置' },
    kpis(
      kpi('在库批次', lots.filter(({ qty }) => qty).length, '批', '全部批次'),
      kpi('临期批次', near, '批', '30 天内到期', 'wn'),
      kpi('已过期', expired, '批', '需立即处置', expired ? 'dn' : ''),
      kpi(
        '批次金额',
        priced(
          money(
            sum(lots, ({ qty, sku }) => qty * masterPrice(sku)),
            0,
          ),
        ),
        '',
        '在库估值',
      ),
    ),
    actions(button('📦 批次库存', to('vInvBatch'))),
    !!(near + expired) &&
      callout(headed(`⚠ ${expired} 批已过期、${near} 批临期：`, unusual.join('、')), 'red'),
    card(
      '批次明细',
      table(
        lots,
        [
          ['批次', ({ no }) => no],
          ['物料', nameCell, 'name'],
          ['数量', amount, 'n'],
          ['入库', (lot) => lot.in],
          ['保质期', ({ shelf }) => (shelf ? `${shelf} 月` : '—'), 'n'],
          ['剩余', remaining, 'n'],
          ['库位', placeOf],
          ['状态', ({ st }) => tag(st, LOT_STATES[st].tone)],
          [
            '操作',
            ({ id, st, qty }) =>
              qty > 0 &&
              LOT_STATES[st].unusual &&
              may('wms.edit') &&
              step('处置', () => show('vLotDeal', id), !!LOT_STATES[st].waiting),
          ],
        ],
        {
          key: ({ id, no }) => [id, no],
          none: empty('暂无批次，入库时填写有效期就会提醒', button('去入库', to('vInvBatch'), 'small main')),
        },
      ),
    ),
    notes('剩余 ≤30 天标为临期，<0 天为过期', '临期建议优先投产，过期须退货或报废'),
  )
}

/**
 * Gets just the id, so it loads the list again and works from the quantity and days left at that
 * moment. An id no longer in the list ends in a page saying so, before anything of the lot is
 * read.
 */
export async function vLotDeal(id: string) {
  const [lots] = await ready([WAREHOUSES], apiGet('/lot/list'))
  const head = { back: backTo('返回保质期预警', 'vLotExpiry'), title: '批次处置' }
  const lot = lots.find((each) => each.id === id)
  if (!lot) return drawPage(head, panel(empty('批次不存在')))
  const { no, name, qty, left } = lot
  // Whoever only confirms doesn't release what has expired.
  const value = left < 0 ? '报废' : '优先投产'
  // Opens on the whole quantity and takes no more than that, so a lot of 40 starts at 40 and can
  // be cut to 15 for a partial disposal. The preset way turns at left below 0: -1 gives 报废, 0
  // still gives 优先投产.
  const disposal = form({
    way: field.select('处置方式', WAYS, { value, required: true }),
    qty: field.number('处置数量', { value: qty, required: true, min: 0, max: qty }),
  })
  drawPage(
    { ...head, sub: html`${no} · ${name}` },
    panel(
      facts(
        ['数量', amount(lot)],
        ['库位', placeOf(lot)],
        ['剩余保质期', left < 0 ? toned(`已过期 ${-left} 天`, 'red') : toned(`${left} 天`, 'amber')],
      ),
    ),
    disposal.panel('确认处置', (values) => dispose(lot, values), {
      // Follows the way chosen at the moment; for ways other than 退货 it yields false and no notice
      // is drawn.
      live: ({ way }) =>
        way === '退货' &&
        callout(
          '查得到采购单的，货款自动扣减；查不到的，付款的同事会收到通知：付款前扣除这部分货款',
          'amber',
        ),
    }),
  )
}

/**
 * A quantity left undefined means the whole lot; a 0 is kept as 0. The id comes from the lot,
 * which is why the form's values lack it.
 */
async function dispose(lot: Lot, { way, qty = lot.qty }: Omit<Disposal, 'id'>) {
  const { id, no, name } = lot
  // The chosen quantity replaces the lot's own in the copy, so the question names what will really
  // be disposed of, in the lot's unit. Declining returns before any request is sent.
  if (!(await ask(`确认对 ${name}（${no}）执行「${way}」？\n数量 ${amount({ ...lot, qty })}`))) return
  await saved(apiPost('/lot/dispose', { id, way, qty }), {
    alert: true,
    // The line about stock depends on taken in the reply, since a disposal may finish without a
    // deduction.
    done: ({ taken }) => `处置完成\n${no}\n方式：${way}\n${taken ? '库存已扣减' : ''}`,
    // The list page fetches the lots anew, so it shows the state after the disposal.
    next: () => show('vLotExpiry'),
  })
}
