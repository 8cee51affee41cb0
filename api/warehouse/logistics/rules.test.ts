/*
 * Checks by worked cases how a quote in free text becomes a fee, how an address yields its city,
 * and how road, rail and air compare for a weight.
 */
import { expect, test } from 'vitest'
import { cityOf, estimate } from './freight'
import { feeOf } from './rules'

// A range counts by its middle: 61-151 gives 106, times 3 tonnes is 318. Units are matched by
// case, so KG gives no fee.
test.each([
  ['61-151 元/吨', 318],
  ['179 元/吨', 537],
  ['200 - 277 元/吨', 716],
  ['1.4-1.9 元/kg', 4950],
  ['450 元/趟', 450],
  ['800元/车', 800],
  ['整车 1477 元起，179 元/吨', 4431],
  ['1.4 元/KG', undefined],
  ['整车 1477 元起', undefined],
  ['面议/吨', undefined],
])('3000 kg by the quote %s cost %s', (price, fee) => expect(feeOf({ price }, 3000)).toBe(fee))

test.each([
  ['重庆市渝北区空港大道 8 号', '重庆'],
  ['浙江省杭州市余杭区', '杭州'],
  ['浙江义乌市', '义乌'],
  ['广西壮族自治区南宁市青秀区', '南宁'],
  ['临沂市兰山区小商品城 6 区', '临沂'],
  ['青白江区物流园 3 号库', ''],
])('%s lies in %s', (address, city) => expect(cityOf(address)).toBe(city))

// From 重庆 to 贵阳 rail costs less than road, but 1000 kg are below its 10 tonnes, so road wins. The
// way back from 成都 has no route: road comes to 0, which can't be cheapest.
test.each([
  ['重庆', '成都', 1000, ['61~277 cheapest', '65.8~72.38 unfit', '6000~9000']],
  ['重庆', '上海', 12_000, ['6120~9180', '4080~4488 cheapest', '72000~108000']],
  ['重庆', '贵阳', 1000, ['156~234 cheapest', '104~114.4 unfit', '6000~9000']],
  ['成都', '重庆', 20, ['0~0', '0~0 unfit', '300~300 cheapest']],
])('from %s to %s, %d kg by road, rail and air', (from, to, kg, expected) => {
  const modes = estimate(from, to, kg).modes.map(
    ({ low, high, cheapest, applies }) =>
      `${low}~${high}${cheapest ? ' cheapest' : ''}${applies ? '' : ' unfit'}`,
  )
  expect(modes).toEqual(expected)
})

test('the best offer is a dedicated line where the route has one', () => {
  expect(estimate('重庆', '成都', 1000)).toMatchObject({ best: { kind: '专线', low: 61 }, saving: 98 })
  expect(estimate('重庆市', '成都', 1000)).toMatchObject({ best: { kind: '快运', low: 1400 }, saving: 44 })
})
