/** Built-in reference figures for a printing plant's commodities. Nothing updates them, and the screens say so. */

export interface Reference {
  /** A material matches when its name holds this. */
  kw: string
  /**
   * The bare unit, such as 吨; the screens put 元/ before it. The unit of a quote or a maker already
   * contains 元/.
   */
  unit: string
  lo: number
  hi: number
  /**
   * Free wording, shown as it stands. `trendOf` searches it for words such as 涨, 跌 or 弱 to choose
   * the sign.
   */
  trend: string
  date: string
  src: string
  /** A few recent prices, oldest first. */
  hist?: number[]
}

/**
 * The order matters if keywords ever overlap, as the first one contained in a name wins. Each `kw`
 * is also the key into the tables of quotes, makers and history, so renaming one means renaming it
 * there.
 */
export const REFERENCES: Reference[] = (
  [
    ['铜版纸', '吨', 4200, 4600, '弱势维稳', '行业资讯 157g 出厂价', [4550, 4480, 4400, 4300]],
    ['联纸', '吨', 4000, 4300, '弱势整理', '行业资讯 双胶纸报价', [4300, 4250, 4150, 4050]],
    ['瓦楞纸板', '吨', 2692, 2801, '弱势下行', '行业资讯 瓦楞原纸均价', [3390, 3270, 3225, 2692]],
    ['胶印油墨', 'kg', 22, 45, '平稳', '批发平台 四色墨报价', [35, 34, 33, 32, 31]],
    ['烫金箔', '卷', 50, 265, '平稳', '批发平台 电化铝报价', [180, 170, 160, 150, 157]],
  ] as const
).map(([kw, unit, lo, hi, trend, src, hist]) => ({
  kw,
  unit,
  lo,
  hi,
  trend,
  date: '2026-12-05',
  src,
  hist: [...hist],
}))

/**
 * One source's price for a commodity. `rangeOf` removes the commas from `price`, splits it at the
 * hyphen and reads numbers, so other characters in it would spoil the range.
 */
export interface SourceQuote {
  p: string
  /** One figure or a range: "4,200-4,600". */
  price: string
  unit: string
  spec: string
  date: string
  url: string
}

/**
 * Adds 元/ to the unit, so 吨 becomes 元/吨. Quotes of another day pass their date last.
 */
const quote = (p: string, price: string, unit: string, spec: string, date = '2026-12-05'): SourceQuote => {
  return { p, price, unit: `元/${unit}`, spec, date, url: '' }
}

/**
 * Keys are the keywords of `REFERENCES`; a longer material name is reduced to its keyword before
 * the look-up.
 */
export const MARKET_SRC: Record<string, SourceQuote[]> = {
  铜版纸: [
    quote('行业资讯', '4,200-4,600', '吨', '157g 出厂含税'),
    quote('批发平台', '4,350-4,550', '吨', '250g 整件自提', '2026-12-04'),
    quote('期货交易所', '4,722', '吨', '纸浆主力合约', '2026-11-27'),
  ],
  联纸: [
    quote('行业资讯', '4,000-4,300', '吨', '70g 双胶纸'),
    quote('批发平台', '4,100-4,250', '吨', '128g 卷筒'),
  ],
  瓦楞纸板: [
    quote('行业资讯', '2,692', '吨', '120g 高强瓦楞均价'),
    quote('批发平台', '2,750-2,801', '吨', 'B 级 含税到厂', '2026-12-03'),
  ],
  胶印油墨: [
    quote('批发平台', '22-45', 'kg', '四色快干墨'),
    quote('行业资讯', '28-36', 'kg', '大豆油墨', '2026-12-02'),
  ],
  烫金箔: [
    quote('批发平台', '50-265', '卷', '640mm×120m'),
    quote('行业资讯', '120-190', '卷', '通用金色', '2026-12-01'),
  ],
}

export interface Maker {
  name: string
  area: string
  /**
   * Text for display; no range is worked out from it.
   */
  price: string
  unit: string
  contact: string
  tag: string
  src: string
}

function makers(unit: string, ...all: [name: string, area: string, price: string, tag: string][]): Maker[] {
  return all.map(([name, area, price, tag], at) => {
    // The tag 已合作 decides both values: such a maker gets a masked number, ending in 2081 plus its
    // place in the list, and the supplier file as source. The others get a note to ask on the
    // platform.
    const [contact, src] = tag === '已合作' ? [`139****${2081 + at}`, '供应商档案'] : ['平台询价', '企业名录']
    return { name, area, price, unit: `元/${unit}`, contact, tag, src }
  })
}

/** These makers are invented, so only the demonstration company sees them. */
// prettier-ignore
export const MARKET_VENDORS: Record<string, Maker[]> = {
  铜版纸: makers('吨', ['华林纸业', '青岛', '4,300-4,500', '已合作'], ['鲁东纸品商行', '潍坊', '4,200-4,350', '低价'], ['云帆特种纸', '浙江', '4,500-4,600', '高端']),
  联纸: makers('吨', ['金桥纸业', '淄博', '4,100-4,300', '已合作'], ['红运色纸厂', '高密', '4,000-4,150', '本地'], ['丹霞纸品', '河北', '4,050-4,250', '推荐']),
  瓦楞纸板: makers('吨', ['恒泰包装', '潍坊', '2,720-2,800', '已合作'], ['胶东纸板厂', '青岛', '2,692-2,760', '本地'], ['广源纸品', '临沂', '2,700-2,780', '']),
  胶印油墨: makers('kg', ['彩源油墨', '济南', '26-38', '已合作'], ['明彩化工', '广东', '22-30', '低价'], ['青蓝环保油墨', '上海', '36-45', '特种']),
  烫金箔: makers('卷', ['明达烫金材料', '温州', '150-260', '已合作'], ['金辉电化铝', '佛山', '50-140', '低价'], ['虹光镭射材料', '苏州', '180-265', '高端']),
}

export interface Point {
  /**
   * Year, month and day with leading zeros. Sorting compares it as text, and the month and year
   * groups cut off its first 7 or 4 characters.
   */
  d: string
  lo: number
  hi: number
  src: string
}

/**
 * Each history below pairs its prices with these dates by position, so a new date needs a new pair
 * in each of them.
 */
const DAYS = [
  '2026-06-30',
  '2026-09-30',
  '2026-11-15',
  '2026-11-29',
  '2026-12-03',
  '2026-12-04',
  '2026-12-05',
]

/** The low and the high of each day above. A price that stands twice in a row was carried over. */
function history(src: string, ...prices: [lo: number, hi: number][]): Point[] {
  return prices.map(([lo, hi], at) => {
    // Arrays compare by identity, so their texts are compared: the sixth pair of 铜版纸, "4250,4600",
    // equals the fifth and is marked as carried. The first pair is compared with "undefined" and
    // never matches.
    const isCarried = String(prices[at - 1]) === String([lo, hi])
    return { d: DAYS[at]!, lo, hi, src: isCarried ? '沿用前次报价' : src }
  })
}

// prettier-ignore
export const MARKET_HISTORY: Record<string, Point[]> = {
  铜版纸: history('行业资讯', [4700, 5000], [4450, 4750], [4350, 4650], [4300, 4600], [4250, 4600], [4250, 4600], [4200, 4600]),
  联纸: history('行业资讯', [4400, 4700], [4200, 4500], [4100, 4400], [4050, 4350], [4000, 4300], [4000, 4300], [4000, 4300]),
  瓦楞纸板: history('行业资讯', [3300, 3480], [3200, 3340], [3150, 3300], [2850, 2980], [2720, 2830], [2720, 2830], [2692, 2801]),
  胶印油墨: history('批发平台', [24, 46], [23, 45], [23, 45], [22, 46], [22, 45], [22, 45], [22, 45]),
  烫金箔: history('批发平台', [70, 290], [60, 280], [55, 265], [50, 250], [50, 265], [50, 265], [50, 265]),
}

/**
 * The same price and date also stand among the quotes for 铜版纸, so both places need the same
 * change.
 */
export const FUTURES = {
  name: '纸浆期货 SP 主力',
  price: 4722,
  unit: '元/吨',
  chg: '+0.81%',
  date: '2026-11-27',
  src: '上海期货交易所',
}
