/** How each industry's screens speak: examples for empty fields, and its cards on the workbench. */
import { TOOL_CARDS } from '../../api/workbench/card-actions'
import type { Card, IndustryHome } from '../../api/workbench/workbench'

/**
 * Positions carry the meaning in both tuples of four: `labelsOf` unpacks the examples in this
 * order, and `cardsOf` pairs the cards with four fixed actions.
 */
interface Words {
  /** An operation, a machine, a material, and what the operation makes of it. */
  examples: [string, string, string, string]
  /** The ways to its schedule, materials, quality checks and finished goods: icon and name. */
  cards: [string, string, string, string]
  /** Its calculators and boards, whose cards follow. */
  tools: (keyof typeof TOOL_CARDS)[]
}

/**
 * The keys are the codes of `INDUSTRIES`. The entry `general` must stay, since `wordsOf` falls
 * back on it for a code that has none.
 */
const WORDS: Record<string, Words> = {
  general: {
    examples: ['装配', '数控车床', '冷轧钢板', '机箱'],
    cards: ['🗓️ 生产排程', '📦 物料库存', '🔍 生产质检', '✅ 成品库存'],
    tools: ['vLaborHours()', 'vFirstPiece()', 'vScrap()', 'vBoardOpt()'],
  },
  print: {
    examples: ['覆膜', '对开四色机', '157g 铜版纸', '封面'],
    cards: ['🖨️ 印刷排程', '📄 纸张油墨', '🔍 印品质检', '📚 成品库存'],
    tools: ['vGoldReport()', 'vDieCutTrack()', 'vPaperCalc()', 'vImposition()', 'vPlate()'],
  },
  electron: {
    examples: ['贴片', '贴片机', 'PCB 板', '主板'],
    cards: ['🗓️ 贴片排程', '🔌 元器件库存', '🔍 功能测试', '📱 成品库存'],
    tools: ['vWireLen()', 'vFirstPiece()', 'vScrap()', 'vLaborHours()'],
  },
  shop: {
    examples: ['打包', '封口机', '礼盒', '成品礼盒'],
    cards: ['🗓️ 备货安排', '📦 货品库存', '🔍 出货检查', '🎁 成品库存'],
    tools: ['vShelfLife()'],
  },
  textile: {
    examples: ['车缝', '平缝机', '纯棉斜纹布', '衬衫'],
    cards: ['✂️ 裁剪排程', '🧵 面料辅料', '🔍 成衣检验', '👔 成衣库存'],
    tools: ['vCutPlan()', 'vLaborHours()'],
  },
  food: {
    examples: ['熟制', '夹层锅', '面粉', '蛋糕胚'],
    cards: ['🗓️ 生产排程', '🌾 原料库存', '🔍 食品检验', '🍱 成品库存'],
    tools: ['vShelfLife()', 'vFormula()'],
  },
  metal: {
    examples: ['铣削', '加工中心', '45 号圆钢', '传动轴'],
    cards: ['⚙️ 加工排程', '🔩 材料库存', '📏 尺寸检验', '📦 成品库存'],
    tools: ['vFirstPiece()', 'vMoldLife()', 'vBoardOpt()', 'vLaborHours()'],
  },
  chem: {
    examples: ['反应', '反应釜', '丙烯酸', '树脂'],
    cards: ['⚗️ 投料排程', '🛢️ 原料库存', '🔍 化验质检', '🧴 成品库存'],
    tools: ['vFormula()', 'vShelfLife()', 'vScrap()', 'vMoldLife()'],
  },
}

const wordsOf = (industry: string) => WORDS[industry] ?? WORDS.general!

export function labelsOf(industry: string): IndustryHome['labels'] {
  const [op_example, equip_example, mat_example, out_example] = wordsOf(industry).examples
  return { op_word: '工序', op_example, equip_example, mat_example, out_example }
}

/**
 * The four common cards come first and the tools after them, so `metal` gets eight cards and
 * `shop` five.
 */
export function cardsOf(industry: string): Card[] {
  const { cards, tools } = wordsOf(industry)
  // An action is found by its position, so this order must match that of `cards`, with the tools
  // behind. For `metal`, the card at 6 comes from `tools[2]`, and `acts[6]` is `vBoardOpt()` as
  // well.
  const acts = ['vSchedHome()', 'vMatHome()', 'vQCHome()', 'vFinHome()', ...tools]
  return [...cards, ...tools.map((act) => TOOL_CARDS[act])].map((card, at) => {
    // A card is written as an icon, one space and a name. A second space would cut the name short,
    // as only the first two parts are kept.
    const [icon, name] = card.split(' ') as [string, string]
    return { icon, name, act: acts[at]! }
  })
}
