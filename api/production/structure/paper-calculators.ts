/** The printer's calculators: what a sheet weighs and costs, and the paper for an order. */
import { grouped, round } from '../../money'
import { REAM } from '../../measures'
import { calculator, fixed, type ResultRow, yuan } from './calculator'
import { ceil, floor, layout } from './imposition'

const upText = (nup: number, isTurned: boolean) => `${nup} 开${isTurned ? '（旋转拼）' : ''}`

export const calcImposition = calculator({
  title: '🧩 拼版计算器',
  sub: '输入成品尺寸和大纸尺寸，算开数、用纸量、纸重',
  inputs: {
    fl: ['成品长', 285, 'mm'],
    fw: ['成品宽', 210, 'mm'],
    sl: ['大纸长', 1092, 'mm'],
    sw: ['大纸宽', 787, 'mm'],
    qty: ['份数', 10_000, '份'],
    gsm: ['纸张克重', 157, 'g'],
    add: ['加放率', 3, '%'],
    price: ['纸价', 5.8, '元/kg'],
  },
  compute({ fl, fw, sl, sw, qty, gsm, add, price }) {
    if (!fl || !fw || !sl || !sw || !qty) return '请填完尺寸和份数'
    const { straight, turned, best, isTurned } = layout(sl, sw, fl, fw)
    if (best < 1) return '大纸装不下成品'
    const sheets = ceil(qty / best)
    const withSpare = ceil(sheets * (1 + add / 100))
    const area = (withSpare * sl * sw) / 1e6
    const weight = (area * gsm) / 1000
    return {
      rows: [
        ['开数（每张大纸出多少个）', upText(best, isTurned), true],
        ['正张数', `${grouped(sheets)} 张`],
        ['含加放张数', `${grouped(withSpare)} 张`],
        ['用纸面积', `${fixed(area, 2)} m²`],
        ['用纸重量', `${fixed(weight, 2)} kg`],
        ['纸张成本', yuan(weight * price)],
        ['单份纸费', yuan((weight * price) / qty, 4), true],
      ],
      note: `正向 ${straight} 开 · 旋转 ${turned} 开，取大值。加放 ${add}% 用于调机与损耗。`,
    }
  },
})

/** Grams for a square metre, yuan for a tonne, and the sheet's size. */
export type Paper = Partial<Record<'gsm' | 'price' | 'sl' | 'sw', number>>
export type PaperOrder = Partial<Record<'fl' | 'fw' | 'qty' | 'add', number>>

/** One sheet and one ream; no rows while something is missing. */
export function sheetFigures({ gsm, price = 0, sl, sw }: Paper): ResultRow[] {
  if (!gsm || !sl || !sw) return []
  const area = (sl * sw) / 1e6
  const kg = (area * gsm) / 1000
  const cost = (price * kg) / 1000
  return [
    ['单张面积', `${fixed(area, 4)} m²`],
    ['单张重量', `${fixed(kg * 1000, 2)} g`],
    ['每吨张数', `${grouped(floor(1000 / kg))} 张`],
    ['每令重量（500张）', `${fixed(kg * REAM, 2)} kg`],
    ['单张纸费', yuan(cost, 4)],
    ['每令纸费', yuan(cost * REAM)],
  ]
}

/** The paper for an order. Unlike the imposition calculator, it rounds the sheets up only once. */
export function orderFigures(
  { gsm, price = 0, sl, sw }: Paper,
  { fl, fw, qty, add = 0 }: PaperOrder,
): ResultRow[] {
  if (!gsm || !sl || !sw || !fl || !fw || !qty) return []
  const { best, isTurned } = layout(sl, sw, fl, fw)
  const nup = Math.max(best, 1)
  const sheets = ceil((qty / nup) * (1 + add / 100))
  const area = (sheets * sl * sw) / 1e6
  const weight = (area * gsm) / 1000
  const cost = (weight * price) / 1000
  return [
    ['开数', upText(nup, isTurned)],
    ['需大纸张数', `${grouped(sheets)} 张`],
    ['用纸面积', `${fixed(area, 2)} m²`],
    ['用纸重量', `${fixed(weight, 2)} kg`],
    ['纸费合计', yuan(cost)],
    ['单份纸费', yuan(cost / qty, 4), true],
  ]
}

/** What a stocked paper's name and specification tell. A price by the ream becomes one by the tonne. */
export function paperOf({
  name,
  spec,
  unit,
  price,
}: Record<'name' | 'spec' | 'unit', string> & { price: number }) {
  const paper: Paper = {}
  const gsm = Number(/(\d{2,3})\s*g/.exec(`${name} ${spec}`)?.[1])
  const [, sl, sw] = /(\d{3,4})\s*[×x*]\s*(\d{3,4})/.exec(spec)?.map(Number) ?? []
  if (gsm) paper.gsm = gsm
  if (sl && sw) Object.assign(paper, { sl, sw })
  if (gsm && sl && sw && price && unit === '令')
    paper.price = round((price * 1e12) / (sl * sw * gsm * REAM), 0)
  return paper
}
