/** The editor's save of an assembly routing, and the reports of assembly work. */
import { isEdit } from '../../../../api/edits'
import { sum } from '../../../../api/money'
import { PLANNING } from '../../../../api/production/duties'
import {
  type AssemblyReport,
  type AssemblyRoutingsApi,
  type AssemblyStep,
  NewReport,
  RoutingEntry,
  type StepEntry,
} from '../../../../api/production/materials/assembly/routings'
import {
  ENERGY_UNITS,
  hourlyFigures,
  assemblyWage,
} from '../../../../api/production/materials/assembly/rules'
import { isOwnOfToday } from '../../../../api/production/structure/log-rules'
import { ByCode } from '../../../../api/production/structure/routings'
import { ByNumber, Saving } from '../../../../api/schemas'
import { thisMonth } from '../../../../api/times'
import { together } from '../../../../api/warehouse/units'
import { declared, edited } from '../../../base/edits'
import { demand, type Endpoints, refuse, audit } from '../../../base/endpoints'
import { type InCompany, list } from '../../../base/lists'
import { nextCount, padded } from '../../../base/numbers'
import { dayOf, momentOf } from '../../../base/same-event'
import { workerId } from '../../floor/workers'
import { seesWagesOf } from '../../structure/process-logs'
import { goodsNamed } from '../goods'
import { finishedGoods } from '../recipes/products'
import { ASSEMBLY_ROUTINGS, edit, read } from '../records'

/**
 * Saves assembly routings and books reports of assembly work against them. A form's flat steps
 * pass through stepOf into their stored shape, and a save either creates a routing or edits the
 * stored one. A report takes its product, name, crew and energy cost from the routing at the time
 * of booking, so it keeps these figures when the routing changes later. Wages are personal: the
 * list and the totals both ask seesWagesOf about the worker who filed the report.
 */
const ASSEMBLY_REPORTS = list('assemblyReports', {
  key: 'no',
  read,
  visible: ({ filedBy }, caller) => seesWagesOf(caller, workerId(filedBy)),
  at: ({ date }) => date,
})

/**
 * Totals need only these four fields. The worker stays among them because the reading endpoint
 * filters by worker before it adds up.
 */
const summed = ASSEMBLY_REPORTS.derived(({ filedBy, qty, unit, wage }) => {
  return { worker: workerId(filedBy), qty, unit, wage }
})

export const assemblyRoutings: Endpoints<AssemblyRoutingsApi> = {
  'GET /asm/goods': { right: read, run: finishedGoods },

  'POST /asm/routing/save': {
    right: edit,
    body: Saving(ByCode.properties, RoutingEntry),
    async run(change, body) {
      // An edit needs the stored routing to compare with, while a new one has nothing before it.
      const before = isEdit(body)
        ? ((await ASSEMBLY_ROUTINGS.get(change, body.code)) ?? refuse('组装工艺不存在'))
        : undefined
      const entry = isEdit(body)
        ? edited<RoutingEntry>(RoutingEntry, before as unknown as RoutingEntry, body)
        : declared(RoutingEntry, body)
      const goods = await goodsNamed(change)
      // Stored steps hold labor, motor and fan where an entry holds crew, kw, motors and flow.
      // Sending untouched steps through stepOf again would lose those figures, so an edit without
      // steps keeps the stored ones.
      const isKept = isEdit(body) && !body.now.steps
      const steps = isKept ? before!.steps : entry.steps.map((step, at) => stepOf(step, at, goods))
      if (entry.speed <= 0) refuse('请填写组装速度')
      if (entry.base <= 0) refuse('请填写基准量')
      const register = await finishedGoods(change)
      const { sku: prod, name } = register.find(({ sku }) => sku === entry.prod) ?? refuse('请选择成品')
      // An edit keeps its code, and only a new routing draws the next one, such as AR-004.
      const { code } = await ASSEMBLY_ROUTINGS.put(change, {
        code: before?.code ?? (await ASSEMBLY_ROUTINGS.newKey(change, (count) => `AR-${padded(count)}`)),
        prod,
        name,
        base: entry.base,
        speed: entry.speed,
        steps,
      })
      await audit(change, '组装工艺配置', `${name} ${steps.length}道工序`)
      return { code }
    },
  },

  'GET /asm/reports': {
    right: read,
    async run(reading) {
      // Count, quantity and wage cover all reports that the caller may see, while the newest rows
      // stop at 200.
      const seen = (await summed(reading)).filter(({ worker }) => seesWagesOf(reading.session, worker))
      return {
        count: seen.length,
        qty: together(seen),
        wage: sum(seen, ({ wage }) => wage),
        newest: (await ASSEMBLY_REPORTS.shown(reading, { newest: 200 })).toReversed(),
      }
    },
  },

  'POST /asm/report': {
    right: edit,
    body: NewReport,
    // Colleagues report their own work.
    stands: (change) =>
      ASSEMBLY_REPORTS.sameSince(change, ({ no, art, qty, name, unit, filedBy }) => {
        // The same user, routing and quantity make a repeat, which is answered with the earlier
        // report's number. Anything else gives false.
        const { body, session } = change
        const isSame = filedBy === session.user && art === body.art && qty === body.qty
        return isSame && `您刚报过 ${name} ${qty} ${unit}（${no}）`
      }),
    async run(change, body) {
      const { art, qty, hours, mode, rate } = body
      const routing = (await ASSEMBLY_ROUTINGS.get(change, art)) ?? refuse('请选择组装工艺')
      if (qty <= 0) refuse('请填写组装数量')
      if (rate <= 0) refuse('请填写单价/时薪')
      // The wage is worked out here and not taken from the sender: 2 hours at 30 for a crew of 2
      // give 120.
      const { wage, crew } = assemblyWage(routing, body)
      const unit = (await unitsOfGoods(change)).get(routing.prod) ?? '件'
      // The month without its dash is both the prefix and the name of the counter, so each month
      // is numbered on its own.
      const month = `ARJ-${thisMonth().replace('-', '')}`
      const no = `${month}-${padded(await nextCount(change, month))}`
      await logReport(change, {
        no,
        art,
        fg: routing.prod,
        name: routing.name,
        qty,
        unit,
        mode,
        rate,
        wage,
        hours,
        labor: crew,
        energy: hourlyFigures(routing).costH,
        date: dayOf(change),
        by: change.session.name,
        filedBy: change.session.user,
        st: '已审核',
        at: momentOf(change),
      })
      await audit(change, '组装报工', `${routing.name} ${qty}${unit}，工资 ¥${wage.toFixed(2)}`)
      return { no, wage }
    },
  },

  'POST /asm/report/undo': {
    right: edit,
    body: ByNumber,
    async run(change, body) {
      const report = (await ASSEMBLY_REPORTS.get(change, body.no)) ?? refuse('报工不存在，可能已撤回')
      // Users may withdraw what they filed themselves today. Anything else takes the planning
      // duty.
      if (!isOwnOfToday(report, change.session.user)) demand(change.session, PLANNING)
      const { no, art, name, qty, unit, wage, date: day } = report
      await ASSEMBLY_REPORTS.remove(change, no)
      const what = `${no} ${name} ${qty}${unit}，工资 ¥${wage.toFixed(2)}`
      // The entry carries the report's own day, which may lie before today, with its routing and
      // quantity.
      await audit(change, '撤回组装报工', what, { day, named: [art, qty] })
    },
  },
}

/**
 * Shared with the demonstration data, so that both write to the same list.
 */
export const logReport = (change: InCompany, report: AssemblyReport) => ASSEMBLY_REPORTS.put(change, report)

const unitsOfGoods = async (reading: InCompany) =>
  new Map((await finishedGoods(reading)).map(({ sku, unit }) => [sku, unit]))

/**
 * Turns a form's step into a stored one. Numbering starts at 1, so a blank name at index 1 is
 * refused as step 2. Material with a code is kept as sent, and one without is looked up by its
 * typed name. Figures left at zero become undefined: energy needs both a type and a rate, and a
 * motor with power but no number counts as one.
 */
function stepOf(entry: StepEntry, at: number, goods: Awaited<ReturnType<typeof goodsNamed>>): AssemblyStep {
  const { crew, workMode, energy: type, rate, price, kw, motors, flow, desc } = entry
  return {
    seq: at + 1,
    name: entry.name.trim() || refuse(`第 ${at + 1} 道工序缺名称`),
    mats: entry.mats.map(({ sku, name, per, unit }) => ({
      ...(sku ? { sku, name } : goods(name)),
      per,
      unit,
    })),
    workMode,
    desc,
    labor: crew ? { n: crew } : undefined,
    energy: type && rate ? { type, rate, unit: ENERGY_UNITS[type], price } : undefined,
    motor: kw ? { kw, n: motors || 1 } : undefined,
    fan: flow ? { flow } : undefined,
  }
}
