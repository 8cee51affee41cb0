/** The demonstration company's carriers and shipments. */
import { DEMO_CUSTOMERS, DEMO_PEOPLE } from '../../../api/demo'
import { dayText } from '../../../api/times'
import type { Carrier, LogisticsOrder } from '../../../api/warehouse/logistics'
import { cargoOf, LOGISTICS_STATES, feeOf, totalsOf } from '../../../api/warehouse/logistics/rules'
import { demoWarehouses } from '../demo'
import { shipmentNumber, tracked } from './steps'

/**
 * Order and ids both matter: `demoShipments` picks its carriers by position, and the ids run from
 * 1001 to 1005, so the next carrier that is saved gets 1006.
 */
export function demoCarriers(): Carrier[] {
  // Defaults, which have to be spread first so that what follows wins: the first carrier ends with
  // rate 5 and type 公司, though these say 4 and 物流商.
  const firm = {
    type: '物流商',
    coop: '长期',
    route: '重庆↔成都',
    pay: '月结30天',
    rate: 4,
    plate: '',
    loadT: 0,
    carLen: '',
    driver: '',
    driverId: '',
    licType: '',
    licExp: '',
    contract: '未签',
    contractNo: '',
    contractExp: '',
    insur: '有',
    note: '',
  } as const
  // Reckoned from today, so that the demonstration doesn't age: these 200 days, like the 500 of
  // the licences, lie beyond the 30 at which `endingPapers` warns.
  const signed = (contractNo: string) =>
    ({ contract: '已签', contractNo, contractExp: dayText(200) }) as const
  const driven = (driver: string, licType: Carrier['licType'], plate: string) => {
    return { driver, licType, plate, driverId: '5001xxxxxxxxxxxxxx', licExp: dayText(500) }
  }
  return [
    {
      ...firm,
      ...signed('YS-001'),
      ...driven('何长顺', 'A2', '渝A·D0001'),
      id: 1001,
      name: '渝蓉通运输有限公司',
      type: '公司',
      tel: '023-00000001',
      cars: ['9.6米厢式', '13米高栏'],
      price: '61-151 元/吨',
      loadT: 18,
      carLen: '9.6 米',
      rate: 5,
      note: '每日发车，次日到达',
    },
    {
      ...firm,
      ...driven('唐德贵', 'B2', '渝B·D0002'),
      id: 1002,
      name: '川渝顺达专线',
      tel: '023-00000002',
      cars: ['6.8米厢式', '整车'],
      price: '179 元/吨',
      loadT: 10,
      carLen: '6.8 米',
      contract: '待签',
    },
    {
      ...firm,
      id: 1003,
      name: '山城联运',
      coop: '临时',
      tel: '023-00000003',
      cars: ['13米高栏', '17.5米平板'],
      price: '200-277 元/吨',
      pay: '现结',
      note: '可代收货款',
    },
    {
      ...firm,
      ...signed('YS-002'),
      id: 1004,
      name: '四方零担快运',
      tel: '023-00000004',
      route: '全国',
      cars: ['零担'],
      price: '1.4-1.9 元/kg',
      carLen: '零担拼车',
    },
    {
      ...firm,
      ...driven('罗大勇', 'C1', '渝A·D0005'),
      id: 1005,
      name: '罗师傅',
      type: '个人',
      coop: '临时',
      tel: '13800000105',
      route: '重庆主城',
      cars: ['4.2米厢式'],
      price: '450 元/趟',
      pay: '现结',
      loadT: 1.5,
      carLen: '4.2 米',
      insur: '无',
      note: '同城当日达，含装卸',
    },
  ]
}

export function demoShipments(): LogisticsOrder[] {
  const carriers = demoCarriers()
  const { id: whId, name, loc } = demoWarehouses()[1]!
  // For each shipment its carrier, the days from today, the destination, how many states it has
  // gone through, and its goods. `wt` is the weight of the whole line, not of one piece.
  const all = [
    [
      carriers[0]!,
      -6,
      '成都',
      4,
      [{ name: '大红春联 28cm', spec: '500 副/箱', vol: 9.6, wt: 3000, qty: 120 }],
    ],
    [
      carriers[3]!,
      -2,
      '西安',
      3,
      [
        { name: '礼盒春联套装', spec: '20 套/箱', vol: 1.8, wt: 420, qty: 30 },
        { name: '烫金福字 35cm', spec: '1000 张/箱', vol: 0.6, wt: 180, qty: 12 },
      ],
    ],
  ] as const
  return all.map(([carrier, days, to, steps, items], at) => {
    const [id, date, totals] = [1001 + at, dayText(days), totalsOf(items)]
    // The names of carrier and warehouse are copied in, so the shipment can still show them when
    // the carrier is deleted. The weight that the fee is reckoned from is 3000 for the first and
    // 420 + 180 = 600 for the second.
    let order: LogisticsOrder = {
      ...totals,
      id,
      no: shipmentNumber(id, date),
      vid: carrier.id,
      vname: carrier.name,
      car: carrier.cars[0]!,
      fee: feeOf(carrier, totals.weight)!,
      items: [...items],
      cargo: cargoOf(items),
      from: '重庆',
      via: '',
      to,
      whId,
      wh: { name, loc },
      fromAddr: `重庆市 · 厂区 ${loc}`,
      fromTel: '023-00000000',
      toCo: DEMO_CUSTOMERS[at]!,
      toAddr: `${to}物流园 3 号库`,
      toTel: `1380000020${at}`,
      date,
      st: '待接单',
      trackingNo: `YD${880_001 + at}`,
      track: [],
    }
    // There are times for four states; more steps would need more of them here. The last falls on
    // the day after: sent 6 days ago, the first shipment arrived 5 days ago.
    const times = [`${date} 09:10`, `${date} 10:05`, `${date} 15:30`, `${dayText(days + 1)} 11:20`]
    // Each pass hands its order on to the next, so the track grows and the state ends at the last
    // step taken: the second shipment stops one state before the first.
    for (const [step, st] of LOGISTICS_STATES.slice(0, steps).entries())
      order = tracked({ ...order, st }, DEMO_PEOPLE[1]!.name, times[step]!)
    return order
  })
}
