/** The shipment form: addresses and goods, the carriers compared by their quotes, and the order with one of them. */
import { yuan } from '../../../api/money'
import type { CompanyProfile } from '../../../api/enterprise/profiles'
import type { Carrier, CarrierFields } from '../../../api/warehouse/logistics'
import { cityOf, routeOf } from '../../../api/warehouse/logistics/freight'
import { VEHICLES, totalsOf, offersFor } from '../../../api/warehouse/logistics/rules'
import {
  html,
  actionBar,
  button,
  buttons,
  callout,
  card,
  heading,
  type View,
  dotted,
  sideBySide,
} from '../../kit/page'
import { askText, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { fmt, tag, row, rows } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { worded } from '../../shell/words/industry-words'
import { loadLists } from '../../shell/requests/mirrors'
import { loaded, ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { backTo, drawPage, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { WAREHOUSES } from '../stock/records'
import { carrierTypeTag, priceLine, sayTel } from './carrier-lines'
import { CARRIERS } from './records'

/** A carrier of whom nothing else is known yet. */
const NAMED_ALONE: Omit<CarrierFields, 'name'> = {
  type: '个人',
  coop: '长期',
  contract: '未签',
  loadT: 0,
  cars: [],
  licType: '',
  insur: '',
  tel: '',
  route: '',
  plate: '',
  carLen: '',
  driver: '',
  driverId: '',
  licExp: '',
  price: '',
  pay: '',
  contractNo: '',
  contractExp: '',
  note: '',
}

/**
 * With a carrier's id, that carrier is chosen already, so that it can be hired whatever its quote says. With the number of
 * the paper by which goods have left, they and their customer are filled in, or their delivery note opens where they have one.
 */
export async function vLogiOrderNew(vid?: number, paper?: string): Promise<unknown> {
  // Without a paper number nothing is requested and `sent` stays falsy, which later leaves out
  // everything concerning goods that have already gone.
  const sent = paper && (await loaded(apiGet(`/logi/sent?no=${encodeURIComponent(paper)}`)))
  // Goods that already have a delivery note must not be ordered a second time, so that note opens
  // and the form is never built.
  if (sent && sent.note) return show('vLogiOrderDetail', sent.note)
  // Must come before `detailsForm`, which reads the warehouses while it builds its choices.
  const [company] = await ready([CARRIERS], senderDefaults())
  const { contact_phone: companyTel = '', address = '' } = company
  // Wrapped in a function so that it runs only on a later change. Called while the form is still
  // being made, it would reach for `details` and `lastWarehouse` before they have been
  // initialised.
  const details = detailsForm(companyTel, () => fillInWarehouse())
  let compared: { from: string; to: string; kg: number } | undefined
  // Without an id this looks for 0, so that no carrier is chosen beforehand.
  const offered = CARRIERS.by('id').get(vid ?? 0)
  let chosen = offered && choiceOf(offered)

  // The warehouse handled last. It starts as undefined, which differs even from the empty id of 其他
  // / 手填, so the first call always goes through.
  let lastWarehouse: string | undefined
  function fillInWarehouse() {
    const { whId = '', fromAddr } = details.draft
    // Every change of the form comes here, but only a new warehouse matters. Without this check,
    // an address that the user has just cleared would be filled in again at the next change.
    if (whId === lastWarehouse) return
    lastWarehouse = whId
    const warehouse = WAREHOUSES.by('id').get(whId)
    const place = isDemoCompany() ? '重庆市 · 厂区' : address
    // Only an empty address is filled, so one typed by hand survives a change of warehouse. `trim`
    // removes the leading space when the company has no address, leaving just the warehouse's
    // location.
    if (warehouse && !fromAddr) details.set({ fromAddr: `${place} ${warehouse.loc}`.trim() })
    // Doesn't depend on a warehouse being found, so the city is also taken from the company's
    // address when the goods leave from somewhere else.
    if (!details.draft.from) details.set({ from: cityOf(place) })
  }

  // Copies places and total weight as they are now. Later changes to the goods alter the totals on
  // the page, but not the quotes, until the comparison is asked for again.
  function compare() {
    const { from, to, items } = details.draft
    compared = { from, to, kg: totalsOf(items).weight }
  }

  // Takes the quoted fee along into the order's terms, where it can still be changed. A carrier
  // picked without a quote leaves the fee empty.
  function choose(carrier: Carrier, fee?: number) {
    chosen = choiceOf(carrier, fee)
    // The confirmation isn't on the page until the redraw that follows the click, so the scrolling
    // waits for the next task. If it isn't there even then, nothing happens.
    setTimeout(() => $('#logiConfirm')?.scrollIntoView({ behavior: 'smooth', block: 'center' }))
  }

  /** Its name is enough to hire it, also for a van of one's own. The form stays as it is. */
  async function addCarrier() {
    const name = (await askText('物流商名称\n自己送货的，填自家车辆或司机即可；其余资料可以以后再补'))?.trim()
    // Covers both a cancelled question and a name of nothing but spaces.
    if (!name) return
    await saved(apiPost('/logi/vendor/save', { ...NAMED_ALONE, name }), {
      done: `已录入 ${name}`,
      async next({ id }) {
        // The reply brings only the id, while choosing needs the whole record, so the list is
        // loaded again first. If the carrier isn't in it, the earlier choice stays.
        await loadLists(CARRIERS)
        const added = CARRIERS.by('id').get(id)
        if (added) choose(added)
      },
    })
  }

  // Joins two forms: the outer step hands over vehicle and fee, then `details.submit` the
  // addresses and goods, and the order is posted only with both. Rows without a name are dropped
  // even if they hold figures, and missing figures become 0. If no row is left, a message appears
  // and nothing is sent. An empty sender's telephone falls back to the company's, and the paper
  // number ties the order to goods that have already left.
  const confirmation = ({ carrier, terms }: ReturnType<typeof choiceOf>) =>
    html`<div id="logiConfirm">
      ${card('确认下单', [
        html`<p class="note">已选：<b>${carrier.name}</b></p>`,
        terms.view('✅ 确认下单', ({ car, fee }) =>
          details.submit(({ items: lines, fromTel, whId = '', ...typed }) => {
            const items = lines
              .filter(({ name }) => name)
              .map(({ vol = 0, wt = 0, qty = 0, ...texts }) => ({ ...texts, vol, wt, qty }))
            if (!items.length) return say('请至少填写一行商品明细')
            const goods = { items, sent: sent ? sent.no : undefined }
            const order = {
              ...typed,
              ...goods,
              whId,
              fromTel: fromTel || companyTel,
              vid: carrier.id,
              car,
              fee,
            }
            return saved(apiPost('/logi/order/save', order), {
              done: ({ no }) => `下单成功 · ${no}`,
              failed: '下单失败',
              async next({ id }) {
                await show('vLogiOrders')
                if (sent) await show('vLogiOrderDetail', id)
              },
            })
          }),
        ),
      ])}
    </div>`
  // The first place is selected as the form is made, which is not a change that the form reports,
  // so the first filling in has to be started here.
  fillInWarehouse()
  if (sent) {
    const { toCo, toAddr, toTel, whId } = sent
    // A weight or quantity of 0 on the paper is turned into an empty field, so that the hint shows
    // and the user sees what is still to be entered. The volume isn't taken from the paper.
    const items = sent.items.map(({ name, spec, wt, qty }) => {
      return { name, spec, vol: undefined, wt: wt || undefined, qty: qty || undefined }
    })
    // The city of arrival is derived from the customer's address, so that the comparison has a
    // destination without further typing.
    details.set({ toCo, toAddr, toTel, whId, to: cityOf(toAddr), items })
  }
  // Runs again at each redraw, so the totals follow the goods. The emphasis moves with the
  // progress: first the comparison, then the buttons that pick a carrier, and once one is chosen
  // the confirmation, when the other buttons step back.
  drawPage(() => {
    const { weight, vol, pieces } = totalsOf(details.draft.items)
    return [
      {
        back: backTo('返回物流管理', 'vLogiHome'),
        title: '📦 发货下单',
        sub: '填地址货物 → 比价 → 一键下单',
      },
      html`<div class="two">
        ${section('📤 发货单位', details.fields('whId', 'fromAddr', 'fromTel'))}
        ${section('📥 收货单位', details.fields('toCo', 'toAddr', 'toTel'))}
      </div>`,
      section(
        '',
        sideBySide(details.fields('from', 'via', 'to')),
        details.fields('items'),
        callout(`合计：重量 ${fmt(weight)} kg · 体积 ${fmt(vol)} m³ · 件数 ${fmt(pieces)}（自动汇总）`),
      ),
      compared && comparison(compared, choose, chosen ? 'small' : 'small main'),
      chosen && confirmation(chosen),
      chosen
        ? buttons(button('🔍 查询比价', compare), button('换一个物流商', addCarrier))
        : actionBar(
            button(
              CARRIERS.length ? '自己送 / 新物流商' : '＋ 录入物流商',
              addCarrier,
              CARRIERS.length ? '' : 'main',
            ),
            button('🔍 查询比价', compare, CARRIERS.length && !compared ? 'main' : ''),
          ),
    ]
  })
}

/** Loads the warehouses and answers the company's profile. The form can be filled in without either. */
async function senderDefaults() {
  const [profile] = await Promise.all([settled(apiGet('/company/profile')), loadLists(WAREHOUSES)])
  // Reports success whatever the profile request brought, because `ready` is not meant to stop the
  // form for it. A missing profile becomes an empty object, and telephone and address then default
  // to empty strings.
  return { ok: true as const, data: (profile.data ?? {}) as Partial<CompanyProfile> }
}

function detailsForm(companyTel: string, changed: () => void) {
  // The entry for other places comes last and is always there, so the list has a first element
  // even without warehouses. With none, that entry is the one selected and the address is typed by
  // hand.
  const places = [...WAREHOUSES.map(({ id, name }) => [id, name] as const), ['', '其他 / 手填'] as const]
  const figure = (label: string) => field.number(label, { hint: label, min: 0 })
  return form(
    {
      whId: field.select('发货仓库', places, { value: places[0]![0] }),
      fromAddr: field.text('发货详细地址', { hint: '厂区东侧 A 区', max: 200 }),
      fromTel: field.text('发货电话', { value: companyTel, hint: '公司电话', as: 'tel', max: 100 }),
      toCo: field.text('收货单位', { hint: worded('成都xx印务'), max: 100 }),
      toAddr: field.text('收货地址', { hint: '青白江区xx物流园 3 号库', max: 200 }),
      toTel: field.text('收货电话', { hint: '联系人电话', as: 'tel', max: 40 }),
      from: field.text('出发城市', { value: isDemoCompany() ? '重庆' : '', hint: '重庆', max: 40 }),
      via: field.text('途经城市', { hint: '可不填', max: 40 }),
      to: field.text('到达城市', { hint: '成都', max: 40 }),
      items: field.rows(
        '商品明细',
        {
          name: field.text('品名', { hint: '品名', max: 60 }),
          spec: field.text('规格', { hint: '规格', max: 60 }),
          vol: figure('体积m³'),
          wt: figure('重量kg'),
          qty: figure('数量'),
        },
        { add: '＋ 添加一行商品', note: '品名 / 规格 / 体积m³ / 重量kg / 数量' },
      ),
    },
    changed,
  )
}

/**
 * A carrier without recorded vehicles offers all kinds, with the first one selected. The terms are
 * a new form for each choice, so a fee typed for one carrier isn't carried over to the next.
 */
function choiceOf(carrier: Carrier, fee?: number) {
  const cars = carrier.cars.length ? carrier.cars : VEHICLES
  const terms = form({
    car: field.select('车型', cars, { value: cars[0], required: true }),
    fee: field.amount('运费（元）', { value: fee, hint: '留空按报价计算', min: 0 }),
  })
  return { carrier, terms }
}

type Choose = (carrier: Carrier, fee?: number) => void

/** `look` is that of the buttons which choose a carrier. */
function comparison(
  { from, to, kg }: { from: string; to: string; kg: number },
  choose: Choose,
  look: 'small' | 'small main',
): View {
  // The fee is passed on only from a quote; in the list without quotes it stays undefined.
  const pick = (carrier: Carrier, fee?: number) => button('选它下单', () => choose(carrier, fee), look)
  const offers = offersFor(CARRIERS, kg)
  // There are two reasons for having no offers: no weight, or no carrier whose quote can be read.
  // The message tells them apart, and in both cases every carrier can still be chosen, without a
  // fee.
  if (!offers.length) {
    const lacking = kg > 0 ? '已录入物流商暂无可解析报价，请先在档案里填写报价' : '请先填写重量'
    // Whoever drives the goods themselves needs no price.
    return [
      callout(lacking, 'amber'),
      heading('不比价，直接选'),
      rows(CARRIERS, (carrier) => carrierRow(carrier, pick(carrier))),
    ]
  }
  const route = routeOf(from, to)
  // The first offer is marked as the cheapest by its position alone, so this needs the offers
  // sorted by rising fee, as the heading says. The line about distance and time is left out when
  // the route isn't known.
  return [
    heading(`比价结果（${kg}kg 估算 · 按运费升序）`),
    route && html`<p class="note">线路 ${from} → ${to} · 约 ${route.km} km · 时效 ${route.days}</p>`,
    rows(offers, ({ carrier, fee }, at) => carrierRow(carrier, pick(carrier, fee), { fee, isCheapest: !at })),
  ]
}

/**
 * Serves both lists: without `offer` there is neither a fee line nor a mark for the cheapest. The
 * call button appears only if a number is recorded.
 */
function carrierRow(carrier: Carrier, pick: View, offer?: { fee: number; isCheapest: boolean }) {
  const { name, type, route, cars, price, pay, tel } = carrier
  const isCheapest = offer?.isCheapest
  return row({
    title: name,
    mark: [isCheapest && tag('最便宜', 'green'), carrierTypeTag(type)],
    edge: isCheapest ? 'green' : undefined,
    text: [
      dotted(route, cars.join('/')),
      offer && priceLine(yuan(offer.fee), dotted(price, pay), isCheapest ? 'green' : 'blue'),
    ].filter(Boolean),
    buttons: [tel && button('📞 联系', () => sayTel(tel), 'small'), pick],
  })
}
