/** Questions and requests that a keyword alone doesn't tell apart. The first pattern that matches decides. */
import { QUANTITY, quantityOf } from './commands'
import { ACTIONS as INTENT, type Guarded } from './replies'

const DEVICE = '(灯|空调|插座|风扇|投影|门锁|电视)'
const STATE = '(关了没|开着没|开着吗|状态|关了么|开没开)'
/**
 * A bare list of alternatives, like `DONE` below: it must stand in parentheses wherever it is
 * built in, or the `|` would split the whole pattern.
 */
const CONNECT = '怎么接|怎么装|怎么连|接入|配网'

/**
 * Serves both a report without a number and one whose number can't be read. The object is shared,
 * so it must not be changed.
 */
const REPORT: Guarded = { say: '好的，打开生产报工', opens: ['vReport'] }
const DONE = '完成|完工|做完|干完|做好'
/**
 * `reportOf` reads the quantity as group 1 and the unit as group 2. Whatever stands before this in
 * a pattern must therefore use `(?:…)`.
 */
const PIECES = `${QUANTITY}\\s*([个件张份副只条])?`

/**
 * "做了1.5万张" gives `typed` 1.5万 and `unit` 张: the reply repeats 1.5万 as it was said, and the form
 * gets 15000. Without a unit it says 个. "做了2千1万" matches too, but `quantityOf` finds no number in
 * it, so the page opens with no quantity filled in.
 */
function reportOf([, typed = '', unit = '个']: RegExpExecArray): Guarded {
  const qty = quantityOf(typed)
  if (Number.isNaN(qty)) return REPORT
  const say = `好，今天生产了 ${typed} ${unit}，已帮你打开报工页并填好数量，选工序提交即可`
  return { say, opens: ['vReportQty', qty] }
}

export const ONLY_TODAY = '我只查得到今天和本月的数据。可以问「今天产量」「这个月做了多少」「今天出勤」。'

const anyOf = (...patterns: string[]) => new RegExp(patterns.join('|'))

/**
 * Narrow questions have to stand before wide ones: "几个人请假" fits the leave row and, further down,
 * the head count with its 几个人. A function in place of a reply gets the match and builds the reply
 * from its groups. None of the patterns has the `g` flag, with which `exec` would remember its
 * position from one sentence to the next.
 */
export const PATTERNS: [RegExp, Guarded | ((found: RegExpExecArray) => Guarded)][] = [
  [anyOf(`空调.*(${CONNECT})`, `(${CONNECT}).*空调`), { guide: 'ac' }],
  [anyOf(`摄像头.*(${CONNECT}|怎么加)`, `(${CONNECT}).*摄像头`, '监控.*怎么[接装]'), { guide: 'cam' }],
  [/门禁.*(怎么[接装连]|接入)|考勤机.*怎么[接装连]/, { guide: 'access' }],
  [anyOf('新买的?灯', `灯.*(${CONNECT}|怎么加)`), { guide: 'light' }],
  [/设备.*(怎么[接加配]|接入)|智能办公.*怎么用/, { guide: 'home' }],
  [anyOf(`${STATE}.*${DEVICE}`, `${DEVICE}.*${STATE}`), { device: 'state' }],
  [new RegExp(`[关开](一下|掉|闭|上)?\\s*.{0,6}${DEVICE}`), { device: 'switch' }],
  [
    /^(?!.*今[天日]).*(昨天|前天|上周|上个?月|去年).*(产量|产出|做了|出勤|上班|打卡|请假|怎么样|情况)/,
    { say: ONLY_TODAY },
  ],
  [/多少人上班|出勤|来了几个人|谁没来|考勤情况|我打卡了|打卡.*多少/, INTENT.dash_att],
  // The month comes before the day, whose "做了多少" is a part of "这个月做了多少".
  [/月产量|本月产值|这个月做了多少/, INTENT.dash_month],
  [/生产了多少|今[天日]产量|产量多少|做了多少|良品率|不良率|今天产出|今天.*做.*多少/, INTENT.dash_prod],
  [/哪台机器|机器最忙|设备产出|哪个机台/, INTENT.agg_machine],
  [/谁产量最高|谁做得多|产量排名|员工排名|谁最勤快/, INTENT.agg_worker],
  [/哪个工序|工序最多|工序产出|瓶颈/, INTENT.agg_op],
  [/今天怎么样|今天情况|经营情况|今日概览|今天的数据|整体情况|今天都发生/, INTENT.dash_all],
  [/请假.*(多少|几个|谁)|(几个|多少)人.*请假|谁.*请假/, INTENT.dash_leave],
  [/低库存|缺料|要补货|哪些要补/, { lookup: 'lowStock' }],
  [/库存.*(多少|几项|品类|总值|金额)|有多少库存/, INTENT.stock],
  [/今天.*产量|产量.*多少/, { lookup: 'prodOrders' }],
  [/待我?审批|多少.*审批/, { lookup: 'claims', refusal: '待审批数据需管理层权限，你当前是「员工」。' }],
  [/多少员工|员工人数|几个人|多少人/, { lookup: 'headCount', refusal: '员工人数需管理层权限。' }],
  [/合同.*到期|到期合同/, { lookup: 'contractsDue', refusal: '合同数据需管理层权限。' }],
  [new RegExp(`(?:生产|做了|干了|出了|${DONE})\\s*了?\\s*${PIECES}`), reportOf],
  // "完成冲压300" and "折弯500件做完了" name the operation too. A number behind 工单 is none of pieces.
  [new RegExp(`(?:${DONE})了?[^\\d单号率度第]{1,8}?(?:\\d+号机?)?${PIECES}`), reportOf],
  [new RegExp(`(?:^|[^\\da-z单号第.,，-])${PIECES}[^\\d月日号点]{0,2}(?:${DONE})`, 'i'), reportOf],
  [/报工|报产量|(不良|报废|返工)\s*\d/, REPORT],
  [
    /(出入库|入库|出库|收货|到货|发料|领料|领了).*(多少|几|哪些|什么|记录|明细|流水)|(多少|几|哪些|什么).*(入库|出库|到货)/,
    {
      say: '每一笔出入库都在「仓储 → 出入库管理」里，我可以帮你打开。',
      offers: ['打开出入库管理', ['vWInOut']],
    },
  ],
  [/^(?!.*([天假单人钱活税]|现金|利润)).*(还有|还剩|剩下?)(多少|几)|(够不够|还有没有|还有吗)/, INTENT.stock],
  [
    /(机器?|机台|设备|[床线]).{0,2}(坏|停了)|报修/,
    { say: '好的，打开设备，点坏了的那台就能报修', opens: ['vDevices'] },
  ],
  [/请.{1,4}假|年假/, INTENT.leave_page],
  [/我的(工单|任务|活)|(该|要)(做|干)(什么|啥)/, { say: '好的，打开今日待办', opens: ['vTodo'] }],
  [/盘点/, { say: '好的，打开库存盘点', opens: ['vWhCheck'] }],
  [/上什么班|上哪个班|什么班次/, { say: '好的，打开排班表', opens: ['vRosterHome'] }],
  [
    /欠款|应收账款|回款|欠.{0,3}钱/,
    { say: '回款与应收账款在「财务 → 账龄分析」里，我可以帮你打开。', offers: ['打开账龄分析', ['vAging']] },
  ],
]
