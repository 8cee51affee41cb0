/** Says how complete and how risky a contract's text is. It finds words and short patterns; it understands nothing. */

export interface Advice {
  t: string
  /** "must" for a missing element, "risk" for a raised risk. */
  level: 'must' | 'risk'
  /**
   * Starts out true for all advice and has no effect on the score.
   */
  on: boolean
}

export interface CheckResult {
  /**
   * From 0 to 100: the share of elements found, less 8 once four or more risks are raised. With 11
   * of 12 found that is 92, or 84 with four risks.
   */
  score: number
  items: { k: string; ok: boolean; tip: string }[]
  advice: Advice[]
  passN: number
  total: number
  riskN: number
}

/** A shorter text is no contract. */
export const LEAST_LENGTH = 50
export const TOO_SHORT = '请粘贴完整的合同正文（至少 50 字）'

export function checkContract(typed: string): CheckResult {
  // The patterns allow at most one space inside a word, so line breaks and runs of spaces must
  // shrink to one first.
  const text = typed.replace(/\s+/g, ' ')
  const items = ELEMENTS.map(([k, pattern, tip]) => ({ k, ok: pattern.test(text), tip }))
  const missing = items.filter(({ ok }) => !ok)
  const risks = risksOf(text)
  const passN = items.length - missing.length
  return {
    score: Math.max(0, Math.round((passN / items.length) * 100) - (risks.length >= 4 ? 8 : 0)),
    items,
    advice: [
      ...missing.map(({ k, tip }): Advice => ({ t: `补充「${k}」：${tip}`, level: 'must', on: true })),
      ...risks.map((t): Advice => ({ t, level: 'risk', on: true })),
    ],
    passN,
    total: items.length,
    riskN: risks.length,
  }
}

/**
 * Bands are tried from the top, so the deduction can move a text down: 8 of 12 elements give 67,
 * amber, but 59, red, with four risks.
 */
export function scoreBand(score: number) {
  if (score >= 85) return { colour: 'green', verdict: '要素齐全' } as const
  if (score >= 60) return { colour: 'amber', verdict: '基本可用，建议补充' } as const
  return { colour: 'red', verdict: '要素缺失较多' } as const
}

/**
 * A single match anywhere passes an element. Keep the patterns free of the `g` flag, or `test`
 * would carry its position from one contract to the next.
 */
const ELEMENTS: [name: string, found: RegExp, tip: string][] = [
  ['合同名称', /合同|协议/, '标题应明确合同性质，如「采购合同」「服务协议」'],
  ['甲方信息', /甲 ?方|买方|委托方|出租方/, '需写明甲方全称、地址、联系人'],
  ['乙方信息', /乙 ?方|卖方|受托方|承租方/, '需写明乙方全称、地址、联系人'],
  ['标的与规格', /标 ?的|货物|产品|服务内容|工程内容|项目名称|品名/, '需明确合同标的名称与规格型号'],
  ['数量与单位', /数 ?量|规 ?格|型 ?号|单 ?位/, '需约定数量与计量单位'],
  ['合同金额', /[￥¥]|人民币|[\d,.] ?元/, '需写明合同金额，大小写一致'],
  ['付款方式', /付款|支付|结算|转账|汇款|账期/, '需约定付款节点、方式与账期'],
  ['履行期限', /期限|有效期|起止|工期|交货期|自.{0,12}至/, '需明确起止日期或工期'],
  ['交付与验收', /交付|交货|验收|签收|到货/, '需约定交付方式与验收标准'],
  ['违约责任', /违约|赔偿|滞纳金|罚则|逾期/, '需约定违约情形与赔偿标准'],
  ['争议解决', /争议|仲裁|诉讼|管辖|法院/, '需约定争议解决方式与管辖地'],
  ['签署与生效', /签字|盖章|签章|签署|生效|年.{0,4}月.{0,4}日/, '需双方签字盖章并注明日期'],
]

function risksOf(text: string) {
  // The gap is lazy so that the whole figure is captured: "违约金为总额的35%" gives 35, where a greedy
  // one would leave 5. It can't cross "。" or "；". Without a match the value is undefined, which
  // becomes NaN below and raises nothing.
  const penalty = /违约金[^。；]{0,30}?(\d{1,9}(?:\.\d{1,9})?) ?%/.exec(text)?.[1]
  const deposit = /定 ?金[^。；]{0,30}?(\d{1,9}(?:\.\d{1,9})?) ?%/.exec(text)?.[1]
  const rules: [raised: boolean, advice: string][] = [
    [!/[壹贰叁肆伍陆柒捌玖拾佰仟]/.test(text), '大写金额：未发现大写金额，建议补充以防篡改'],
    [/___|＿＿|（ ?）|\( ?\)/.test(text), '空白待填：存在空白项，签署前必须填写完整'],
    [/单方.{0,6}解除|有权单方/.test(text), '单方解除：存在单方解除条款，注意权利义务对等'],
    [/自动续[签期约]/.test(text), '自动续约：存在自动续约，建议约定退出机制'],
    [Number(penalty) > 30, `违约金偏高：违约金比例 ${penalty}%，超过 30% 可能被认定过高`],
    [Number(deposit) > 20, `定金超限：定金比例 ${deposit}%，超过 20% 部分不受法律保护`],
    [!text.includes('保密'), '保密条款：建议补充保密义务与期限'],
    [!text.includes('不可抗力'), '不可抗力：建议补充不可抗力免责约定'],
    [!/解除|终止/.test(text), '解除与终止：建议补充合同解除、终止的条件'],
  ]
  return rules.flatMap(([raised, advice]) => (raised ? advice : []))
}
