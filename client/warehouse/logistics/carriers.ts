/** The logistics home with its carriers, and the form for one. */
import { yuan } from '../../../api/money'
import type { Carrier } from '../../../api/warehouse/logistics'
import { TRANSPORTING } from '../../../api/warehouse/duties'
import {
  VEHICLES,
  CONTRACT_STATES,
  COOPERATIONS,
  INSURANCES,
  LICENCES,
  CARRIER_TYPES,
} from '../../../api/warehouse/logistics/rules'
import { html, actionBar, actions, adding, button, empty, heading, dotted, toast } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, tags, row, rows } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { begunBy, may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { carrierTypeTag, priceLine, sayTel, whole } from './carrier-lines'
import { CARRIERS, loadFigures, loadShipments } from './records'

export async function vLogiHome() {
  // `ready` waits for the carriers along with the figures, because the count, the button and the
  // rows below read `CARRIERS` directly.
  const [{ count, waiting, moving, fee }] = await ready([CARRIERS], loadFigures())
  // The loading bay may lose its network before anybody opens the list.
  void loadShipments()
  // Only those with the transport right see the two entry buttons. Asking for quotes is the main
  // action once there is a carrier to ask; with an empty list that button is plain, and the empty
  // text points to adding a carrier.
  drawPage(
    { back: backTo('返回仓储管理', 'vWms'), title: '🚛 物流管理', sub: '物流商档案 · 车型 · 一键下单' },
    kpis(
      kpi('物流商', fmt(CARRIERS.length), '家', '个人/公司/物流商'),
      kpi('待接单', waiting, '单'),
      kpi('运输中', moving, '单'),
      kpi('累计运费', yuan(fee), '', '含历史单'),
    ),
    may(TRANSPORTING) && [
      adding('＋ 录入物流商', () => show('vLogiVendorNew')),
      actions(button('🔍 询价发货', () => show('vLogiOrderNew'), CARRIERS.length ? 'main' : '')),
    ],
    rows([
      row({
        title: '📋 发货单记录',
        text: `共 ${count} 单 · 待接单 ${waiting} · 运输中 ${moving}`,
        open: to('vLogiOrders'),
      }),
    ]),
    heading('物流商档案'),
    rows(
      CARRIERS,
      carrierRow,
      empty(
        `还没有物流商${may(TRANSPORTING) ? '，先点上方「录入物流商」' : ''}`,
        begunBy(TRANSPORTING),
        '🚛',
      ),
    ),
  )
}

/**
 * Draws one carrier for the home list. Anybody may see the telephone number, but the buttons for
 * editing and ordering need the transport right.
 */
function carrierRow(carrier: Carrier) {
  const { id, driver, licType, licExp, contract, contractNo, contractExp, insur, loadT } = carrier
  // A load of 0 means that none was given, as the form posts 0 for an empty field, so no tonnage
  // is written for it. A load of 18 reads 载重18吨.
  const vehicle = dotted(carrier.plate, carrier.carLen, loadT && `载重${loadT}吨`)
  // Empty text lines are filtered out, so a carrier entered by name alone has a short row. The
  // price line is kept even then, with a dash for the missing price. Licence class and expiry
  // appear only beside a driver's name, and any cooperation other than 临时 is shown as 长期.
  return row({
    title: carrier.name,
    mark: [
      carrierTypeTag(carrier.type),
      carrier.coop === '临时' ? tag('临时', 'amber') : tag('长期', 'blue'),
    ],
    text: [
      vehicle && `🚚 ${vehicle}`,
      whole(dotted(carrier.route, carrier.cars.join('/'))),
      driver && dotted(`👤 ${driver}${licType && `（${licType}）`}`, licExp && `驾驶证至 ${licExp}`),
      priceLine(carrier.price || '—', carrier.pay, 'green'),
      tags(
        tag(`合同${contract}`, contract === '已签' ? 'green' : contract === '待签' ? 'amber' : 'gray'),
        insur && tag(`保险${insur}`, insur === '有' ? 'green' : 'gray'),
        contractNo && dotted(contractNo, contractExp && `至${contractExp}`),
      ),
      whole(carrier.note),
    ].filter(Boolean),
    buttons: [
      button(html`<span role="img" aria-label="联系电话">📞</span>`, () => sayTel(carrier.tel), 'small'),
      may(TRANSPORTING) && [
        button('✏️ 编辑', () => show('vLogiVendorNew', id), 'small'),
        button('📦 下单', () => show('vLogiOrderNew', id), 'small main'),
      ],
    ],
  })
}

const toHome = () => show('vLogiHome')

/**
 * One screen for two tasks: with an id it edits that carrier, without one it enters a new carrier.
 */
export async function vLogiVendorNew(vid?: number) {
  // A new carrier needs nothing from the list, so the form then opens without waiting for it.
  if (vid) await ready([CARRIERS])
  const held = vid ? CARRIERS.by('id').get(vid) : undefined
  // An id that is no longer in the list leads back home. Going on would show an empty form, and
  // saving that would enter a new carrier instead of changing the old one.
  if (vid && !held) {
    toast('该物流商已被删除', false)
    return toHome()
  }
  const entry = carrierForm(held)
  // The names are typed by the form's own `fields`, so a misspelt field in one of the four
  // sections doesn't compile.
  const part = (title: string, ...names: Parameters<typeof entry.fields>) =>
    section(title, entry.fields(...names))
  // Adds the id only for a carrier that exists already. Fields left empty come without a value, so
  // load, licence class and insurance get 0 or an empty string here; `carrierForm` turns these
  // back into empty fields at the next edit.
  const body = () =>
    entry.body(
      held && { id: held.id },
      ({ loadT = 0, licType = '' as const, insur = '' as const, ...typed }) => ({
        ...typed,
        loadT,
        licType,
        insur,
      }),
    )
  // `body()` is called inside the callback, so it is built from the entries as they stand when the
  // form is submitted, not when the page was drawn.
  const save = () =>
    entry.submit(() => saved(apiPost('/logi/vendor/save', body()), { done: '已保存', next: toHome }))
  // The delete button needs a stored carrier, so it is missing while a new one is entered.
  return drawPage(
    {
      back: backTo('返回物流管理', 'vLogiHome'),
      title: held ? '✏️ 编辑物流商' : '＋ 录入物流商',
      sub: '个人 / 公司 / 物流商 · 车辆与合同信息',
    },
    html`<div class="two">
      ${part('基本信息', 'name', 'type', 'coop', 'tel', 'route')}
      ${part('车辆信息', 'plate', 'loadT', 'carLen', 'cars')}
      ${part('驾驶员信息', 'driver', 'licType', 'driverId', 'licExp')}
      ${part('商务与合规', 'price', 'pay', 'contract', 'insur', 'contractNo', 'contractExp', 'note')}
    </div>`,
    actionBar(
      held && button('删除', () => removeCarrier(held.id), 'danger'),
      button('保存物流商', save, 'main'),
    ),
  )
}

/**
 * Without a carrier the form starts from an empty object, and the required choices fall back to
 * 个人, 长期 and 已签.
 */
function carrierForm(held: Partial<Carrier> = {}) {
  // Shorthand for the optional text fields. The two expiry dates use it as well, so they are free
  // text of up to 20 characters and not checked as dates.
  const text = (label: string, value: string | undefined, hint: string, max: number) =>
    field.text(label, { value, hint, max })
  // `||` is used for load, licence class and insurance because their stored 0 or empty string
  // means that nothing was entered: a load of 0 opens as an empty field with its hint, not as the
  // figure 0. The identity number is marked as secret.
  return form({
    name: field.text('名称', { value: held.name, hint: '如 顺达物流 / 王师傅', max: 60, required: true }),
    type: field.select('类型', CARRIER_TYPES, { value: held.type ?? '个人', required: true }),
    coop: field.select('合作性质', COOPERATIONS, { value: held.coop ?? '长期', required: true }),
    tel: field.text('联系电话', { value: held.tel, hint: '手机号或座机', max: 40, as: 'tel' }),
    route: text('常跑线路', held.route, '如 重庆↔成都 / 全国 / 重庆主城', 100),
    plate: text('车牌号', held.plate, '渝A·12345', 20),
    loadT: field.number('核定载重(吨)', {
      value: held.loadT || undefined,
      hint: '18',
      min: 0,
    }),
    carLen: text('车长', held.carLen, '如 9.6 米 / 零担拼车', 40),
    cars: field.many('车型（可多选）', VEHICLES, { value: held.cars }),
    driver: text('驾驶员姓名', held.driver, '如 王建国', 40),
    licType: field.select('准驾车型', LICENCES, { value: held.licType || undefined }),
    driverId: field.text('驾驶证号 / 身份证号', {
      value: held.driverId,
      hint: '5001xxxxxxxxxxxxxx',
      max: 40,
      secret: true,
    }),
    licExp: text('驾驶证有效期至', held.licExp, '2028-05-20', 20),
    price: text('报价', held.price, '如 61-151 元/吨 / 1.4 元/kg / 450 元/趟', 100),
    pay: text('结算方式', held.pay, '现结 / 月结30天', 40),
    contract: field.select('运输合同', CONTRACT_STATES, { value: held.contract ?? '已签', required: true }),
    insur: field.select('保险', INSURANCES, { value: held.insur || undefined }),
    contractNo: text('合同编号', held.contractNo, '如 YS2026-001', 40),
    contractExp: text('合同到期日', held.contractExp, '2027-06-30', 20),
    note: text('备注', held.note, '时效、可代收、装卸等', 200),
  })
}

/**
 * Nothing is sent unless the question is confirmed. Success leads home, because the form that is
 * open belongs to a carrier that no longer exists.
 */
async function removeCarrier(id: number) {
  if (!(await ask('确定删除该物流商？删除后不影响历史单据。'))) return
  await saved(apiPost('/logi/vendor/del', { id }), { done: '已删除', next: toHome })
}
