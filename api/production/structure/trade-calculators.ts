/** The calculators of moulding, garments, tooling, food, furniture, mixing and wire harnesses. */
import { exact, grouped, round, sum } from '../../money'
import { calculator, fixed, type Result, type ResultRow, signed, yuan } from './calculator'
import { ceil, floor, layout } from './imposition'

type Verdict = Result['verdict']

/**
 * Treats whatever was fed in but didn't end up in products as scrap, and credits the reused part
 * against the material cost. With the defaults, 3,200 × 25 g is 80 kg of product, so 20 kg of 100
 * is scrap, 6 kg returns, and 94 kg are paid for: 893 yuan.
 */
export const calcScrap = calculator({
  title: '♻️ 水口料核算',
  sub: '输入投料量和产品重量，算水口率、回用量、真实料耗',
  inputs: {
    inp: ['投料量', 100, 'kg'],
    pw: ['产品单重', 25, 'g'],
    qty: ['产量', 3200, '件'],
    reuse: ['回用比例', 30, '%'],
    price: ['料价', 9.5, '元/kg'],
    mold: ['模穴数', 8, '穴', 1],
  },
  compute({ inp, pw, qty, reuse, price, mold }) {
    // A returned string takes the place of the result. This check also keeps the divisions by inp
    // and qty below from dividing by 0.
    if (!inp || !pw || !qty) return '请填完投料、单重、产量'
    const product = (qty * pw) / 1000
    const scrap = inp - product
    const rate = (scrap / inp) * 100
    const reused = (scrap * reuse) / 100
    const cost = (inp - reused) * price
    // Only the note uses the shot weight. Since rate is a share of the input, not of the product,
    // scrap per shot is shot × rate ÷ (100 − rate): 0.2 kg at 20% gives 0.05 kg.
    const shot = (mold * pw) / 1000
    return {
      rows: [
        ['产品净重', `${fixed(product, 2)} kg`],
        ['水口料量', `${fixed(scrap, 2)} kg`],
        ['水口率', `${fixed(rate, 1)}%`, true],
        [`回用量（${reuse}%）`, `${fixed(reused, 2)} kg`],
        ['净损耗', `${fixed(scrap - reused, 2)} kg`],
        ['真实料成本', yuan(cost)],
        ['单件料耗', `${fixed((inp * 1000) / qty, 2)} g`],
        ['单件料费', yuan(cost / qty, 4), true],
      ],
      note:
        `模穴 ${mold} 穴 · 每模产出 ${fixed(shot, 2)} kg · 每模水口 ${fixed((shot * rate) / (100 - rate), 3)} kg。` +
        '回用比例越高，料费越低，但回用过多影响强度。',
    }
  },
})

/**
 * Lays identical rectangles in rows across the fabric, all turned the same way, and charges for
 * the full width of the length used.
 */
export const calcCutPlan = calculator({
  title: '✂️ 裁床排料',
  sub: '输入幅宽和裁片尺寸，算排料数、用布量、利用率',
  inputs: {
    width: ['面料幅宽', 160, 'cm'],
    plen: ['裁片长', 60, 'cm'],
    pwid: ['裁片宽', 45, 'cm'],
    qty: ['件数', 1200, '件'],
    layers: ['层数', 50, '层', 1],
    price: ['面料单价', 28, '元/m'],
  },
  compute({ width, plen, pwid, qty, layers, price }) {
    if (!width || !plen || !pwid || !qty) return '请填完幅宽、裁片、件数'
    // Compares how many pieces fit side by side either way round; on a tie the piece's width lies
    // across. At 160 cm, 45 cm fits three times and 60 cm twice, so three go across.
    const isAcross = floor(width / pwid) >= floor(width / plen)
    const pieces = floor(width / (isAcross ? pwid : plen))
    if (pieces < 1) return '幅宽装不下裁片'
    // A row that is only partly filled still uses its whole length, hence the rounding up: 1,200 ÷
    // 3 is 400 rows.
    const needed = ceil(qty / pieces)
    // Each row advances by the side that doesn't lie across, so this must follow isAcross. 400
    // rows of 60 cm make 240 m, or 384 m², of which the pieces cover 324 m², 84.4%.
    const length = (needed * (isAcross ? plen : pwid)) / 100
    const area = (length * width) / 100
    const pieceArea = (qty * plen * pwid) / 10_000
    const used = area ? (pieceArea / area) * 100 : 0
    return {
      rows: [
        ['每层排片数', `${pieces} 片${isAcross ? '（横排）' : '（纵排）'}`, true],
        ['需要层数', `${grouped(needed)} 层`],
        [`实际层数（按${layers}层/床）`, `${fixed(ceil(needed / layers), 0)} 床`],
        ['用布长度', `${fixed(length, 1)} m`],
        ['面料面积', `${fixed(area, 2)} m²`],
        ['裁片面积', `${fixed(pieceArea, 2)} m²`],
        ['排料利用率', `${fixed(used, 1)}%`, true],
        ['面料成本', yuan(length * price)],
        ['单件面料费', yuan((length * price) / qty, 3), true],
      ],
      note: `损耗率 ${fixed(100 - used, 1)}%。一般排料利用率 80%以上为好，低于 75% 建议调整排法或幅宽。`,
    }
  },
})

/**
 * Counts life in strokes and output in pieces, with out converting between them. By default
 * 180,000 strokes are left, which make 360,000 pieces, or 9 months at 40,000 a month.
 */
export const calcMoldLife = calculator({
  title: '🔩 模具寿命台账',
  sub: '算剩余寿命、摊销成本、还能用几个月',
  inputs: {
    price: ['模具价格', 80_000, '元'],
    life: ['设计寿命', 500_000, '冲次'],
    used: ['已用冲次', 320_000, '次'],
    out: ['单模出件', 2, '件/冲', 1],
    mon: ['月产量', 40_000, '件'],
  },
  compute({ price, life, used, out, mon }) {
    if (!price || !life) return '请填模具价格和寿命'
    // A mould used beyond its design life has 0 strokes left, not a negative number.
    const left = Math.max(life - used, 0)
    const share = exact((left / life) * 100)
    // Starts from the worst verdict and lets each higher threshold overwrite it, so the checks
    // must stay in ascending order. Exactly 20% is amber and exactly 50% green; the default 36% is
    // amber.
    let verdict: Verdict = ['即将到寿，请立即安排新模', 'red']
    if (share >= 20) verdict = ['寿命不足一半，建议安排备模', 'amber']
    if (share >= 50) verdict = ['寿命充足，正常使用', 'green']
    return {
      rows: [
        ['剩余冲次', `${grouped(left)} 次`, true],
        ['剩余寿命', `${fixed(share, 1)}%`],
        ['还能生产', `${grouped(left * out)} 件`],
        ['可用月数', `${fixed(mon ? (left * out) / mon : 0, 1)} 个月`],
        ['单件模具摊销', yuan(price / (life * out), 4)],
        ['已摊销成本', yuan((price * used) / life, 0)],
      ],
      verdict,
      note: '。单件摊销 = 模具价 ÷ (设计寿命 × 单模出件)。',
    }
  },
})

/**
 * Judges each reading by itself: one outside the band fails the piece, however good the mean is.
 */
export const calcFirstPiece = calculator({
  title: '📏 首件确认',
  sub: '输入标称值与公差，再填三次实测，自动判合格',
  inputs: {
    nom: ['标称值', 25],
    tol: ['正负公差', 0.05],
    m1: ['实测 1', 25.02],
    m2: ['实测 2', 24.98],
    m3: ['实测 3', 25.03],
  },
  compute({ nom, tol, m1, m2, m3 }) {
    if (!nom || !tol) return '请填标称值和公差'
    // Rounding removes the error of binary fractions, so that a reading right on a limit passes.
    // Without it, 0.8 − 0.1 gives 0.7000000000000001, and a reading of 0.7 would fail.
    const [lower, upper] = [round(nom - tol, 9), round(nom + tol, 9)]
    const isOut = (value: number) => value < lower || value > upper
    const measured = [m1, m2, m3]
    const out = measured.filter(isOut).length
    const mean = (m1 + m2 + m3) / 3
    return {
      rows: [
        ['判定', out ? `❌ 不合格（${out} 项超差）` : '✅ 合格', true],
        ['公差带', `${fixed(lower, 3)} ~ ${fixed(upper, 3)}`],
        ...measured.map((value, at): ResultRow => [
          `实测 ${at + 1}`,
          `${fixed(value, 3)} ${isOut(value) ? '← 超差' : '✓'}`,
        ]),
        ['平均值', fixed(mean, 3)],
        ['偏离中心', signed(round(mean - nom, 9), 3)],
      ],
      note: out ? '有超差项，需调机后重做首件。' : '三次实测均在公差内，可下达生产。',
    }
  },
})

/**
 * Sets the days left on the shelf against the days the stock lasts at its daily use. By default
 * 168 days are left and 5,000 ÷ 120 is 41.7 days, a margin of about 126.
 */
export const calcShelfLife = calculator({
  title: '⏳ 效期预警',
  sub: '输入已存天数和保质期，算剩余可售天数与临期风险',
  inputs: {
    stored: ['已存天数', 12, '天'],
    life: ['保质期', 180, '天'],
    stock: ['当前库存', 5000, '件'],
    daily: ['日均消耗', 120, '件/天'],
  },
  compute({ stored, life, stock, daily }) {
    if (!life) return '请填保质期'
    const left = sum([life, -stored])
    const selling = daily ? stock / daily : 0
    const margin = round(left - selling, 9)
    // The last third of the shelf life counts as near expiry, below 60 days of 180. Priority in
    // shipping starts earlier, below half. Expired goods get the red verdict whatever the margin
    // says.
    const isNear = left < life / 3
    const outlook = margin < 0 ? `卖不完，预计剩 ${fixed(-margin, 0)} 天库存会临期` : '可售完，无临期风险'
    return {
      rows: [
        ['剩余保质天数', `${left} 天`, true],
        ['库存可售天数', `${fixed(selling, 1)} 天`],
        ['安全余量', `${signed(margin, 0)} 天`],
        ['风险等级', isNear ? '临期' : '正常'],
        ['建议优先出库', left < life / 2 ? '是（先进先出）' : '常规出库'],
      ],
      verdict: left <= 0 ? ['已过期，不得出售', 'red'] : [outlook, isNear ? 'amber' : 'green'],
    }
  },
})

/**
 * Buys whole panels, cut by the layout that yields more parts.
 */
export const calcBoardOpt = calculator({
  title: '🪚 板材开料优化',
  sub: '算一张板能开几个件、用几张、利用率',
  inputs: {
    bl: ['板材长', 2440, 'mm'],
    bw: ['板材宽', 1220, 'mm'],
    pl: ['零件长', 600, 'mm'],
    pw: ['零件宽', 400, 'mm'],
    qty: ['件数', 200, '件'],
    price: ['板材单价', 180, '元/张'],
  },
  compute({ bl, bw, pl, pw, qty, price }) {
    if (!bl || !bw || !pl || !pw || !qty) return '请填完尺寸和件数'
    const { straight, turned, best, isTurned } = layout(bl, bw, pl, pw)
    if (best < 1) return '板材装不下零件'
    // A panel that is begun is paid for in full, so utilisation depends on the quantity too. At 12
    // parts a panel, 200 parts take 17 panels: 48 m² of parts from 50.61 m², or 94.9%.
    const panels = ceil(qty / best)
    const area = (panels * bl * bw) / 1e6
    const pieceArea = (qty * pl * pw) / 1e6
    const used = (pieceArea / area) * 100
    return {
      rows: [
        ['每张开数', `${best} 件${isTurned ? '（旋转）' : ''}`, true],
        ['需要板材', `${panels} 张`],
        ['板材面积', `${fixed(area, 2)} m²`],
        ['零件面积', `${fixed(pieceArea, 2)} m²`],
        ['利用率', `${fixed(used, 1)}%`, true],
        ['板材成本', yuan(panels * price)],
        ['单件板材费', yuan((panels * price) / qty), true],
      ],
      note: `正向 ${straight} 件 · 旋转 ${turned} 件，取大值。损耗率 ${fixed(100 - used, 1)}%。`,
    }
  },
})

/**
 * Wages follow the actual hours; the standard ones serve only for comparison.
 */
export const calcLaborHours = calculator({
  title: '⏱ 工时核算',
  sub: '比标准工时与实际工时，算效率与工资',
  inputs: {
    std: ['标准工时', 1.5, 'h/件'],
    act: ['实际工时', 1.8, 'h/件'],
    qty: ['件数', 100, '件'],
    rate: ['工价', 25, '元/h'],
  },
  compute({ std, act, qty, rate }) {
    if (!std || !act || !qty) return '请填完工时和件数'
    const efficiency = exact((std / act) * 100)
    // Negative when the work was faster than the standard, which turns the overtime cost into a
    // saving. By default 0.3 h × 100 pieces is 30 h, or 750 yuan.
    const over = round((act - std) * qty, 9)
    // The later check overwrites the earlier one, so 100 must come after 85. The default 1.5 ÷ 1.8
    // is 83.3% and stays red.
    let verdict: Verdict = ['明显超时，需排查原因', 'red']
    if (efficiency >= 85) verdict = ['略低于标准，关注操作手法', 'amber']
    if (efficiency >= 100) verdict = ['达标或超产', 'green']
    return {
      rows: [
        ['效率', `${fixed(efficiency, 1)}%`, true],
        ['标准总工时', `${fixed(std * qty, 1)} h`],
        ['实际总工时', `${fixed(act * qty, 1)} h`],
        ['超时', `${signed(over, 1)} h`],
        ['工资成本', yuan(act * qty * rate)],
        ['超额工时费', yuan(over * rate), true],
      ],
      verdict,
      note: '。效率 = 标准工时 ÷ 实际工时。',
    }
  },
})

/**
 * Weighs each share of the batch as typed, without scaling the shares to 100%. Shares of 45, 30,
 * 10 and 5 therefore load only 900 kg of a 1,000 kg batch.
 */
export const calcFormula = calculator({
  title: '🧪 配料单计算',
  sub: '输入批次总量与各组分比例，算实际投料量',
  inputs: {
    total: ['批次总量', 1000, 'kg'],
    a: ['组分 A', 45, '%'],
    b: ['组分 B', 30, '%'],
    c: ['组分 C', 20, '%'],
    d: ['助剂', 5, '%'],
  },
  compute({ total, a, b, c, d }) {
    if (!total) return '请填批次总量'
    const shares = sum([a, b, c, d])
    // The tolerance is narrow: three shares of 33.33 add up to 99.99, which is 0.01 short and
    // already fails.
    const addsUp = Math.abs(sum([shares, -100])) < 0.01
    const weighed = (share: number) => `${fixed((total * share) / 100, 2)} kg`
    const rows: ResultRow[] = [
      ['组分 A', weighed(a), true],
      ['组分 B', weighed(b), true],
      ['组分 C', weighed(c), true],
      ['助剂', weighed(d), true],
      ['比例合计', `${fixed(shares, 1)}% ${addsUp ? '✓' : '← 不等于100%'}`],
      ['投料合计', weighed(shares)],
    ]
    // A mix that doesn't add up still shows its weights, but with a red verdict in place of the
    // note.
    if (addsUp) return { rows, note: '比例校验通过，可按此单投料。' }
    return { rows, verdict: [`比例合计 ${fixed(shares, 1)}%，不等于 100%，请核对配方。`, 'red'] }
  },
})

/**
 * Cuts three separate wires for a set and adds the stripping and spare length to both ends of
 * each.
 */
export const calcWireLen = calculator({
  title: '🔌 线束线长计算',
  sub: '算单套用线量、总长度与成本',
  inputs: {
    main: ['主线长', 800, 'mm'],
    br1: ['分支1', 300, 'mm'],
    br2: ['分支2', 250, 'mm'],
    strip: ['单端剥皮', 5, 'mm'],
    margin: ['单端余量', 10, 'mm'],
    qty: ['套数', 500, '套'],
    price: ['线价', 1.2, '元/m'],
  },
  compute({ main, br1, br2, strip, margin, qty, price }) {
    if (!main || !qty) return '请填主线长和套数'
    const extra = sum([strip, margin]) * 2
    const cut = (length: number) => sum([length, extra])
    // cut is applied to each wire before adding, so the allowance counts three times: 830 + 330 +
    // 280 = 1,440 mm. 500 sets then take 720 m.
    const set = sum([main, br1, br2], cut)
    const length = (set * qty) / 1000
    return {
      rows: [
        ['主线（含剥皮余量）', `${cut(main)} mm`],
        ['分支1', `${cut(br1)} mm`],
        ['分支2', `${cut(br2)} mm`],
        ['单套用线', `${set} mm`, true],
        ['总用线长', `${fixed(length, 1)} m`],
        ['线材成本', yuan(length * price)],
        ['单套线材费', yuan((length * price) / qty, 3), true],
      ],
      note: `每根线两端各加 ${strip}mm 剥皮 + ${margin}mm 余量 = ${extra}mm。三根线共 ${set}mm/套。`,
    }
  },
})
