/** Goods by the names that they have today. A record keeps the name of its day, and a routing that of its last edit. */
import type { NamedGoods } from '../../api/production/floor/rules'
import type { RoutingStep } from '../../api/production/structure/routings'
import { WSTOCK } from '../warehouse/stock/records'

/** As far as the stock has been loaded and knows the code. */
export const goodsName = ({ sku = '', name }: NamedGoods) => WSTOCK.by('sku').get(sku)?.name ?? name

export function withNames(step: RoutingStep): RoutingStep {
  const { outSku: sku, outName: name, ins } = step
  return {
    ...step,
    outName: goodsName({ sku, name }),
    ins: ins.map((input) => ({ ...input, name: goodsName(input) })),
  }
}
