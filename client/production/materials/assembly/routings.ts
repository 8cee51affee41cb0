/** The assembly routings, and their editor. */
import { repeat } from 'lit-html/directives/repeat.js'
import type { Stored } from '../../../../api/records'
import type {
  AssemblyStep,
  FinishedGood,
  Part,
  RoutingEntry,
  StepEntry,
} from '../../../../api/production/materials/assembly/routings'
import {
  ENERGY_UNITS,
  hourlyFigures,
  partsOfSteps,
  readParts,
} from '../../../../api/production/materials/assembly/rules'
import {
  html,
  actionBar,
  adding,
  button,
  callout,
  card,
  empty,
  heading,
  sideBySide,
  stack,
} from '../../../kit/page'
import { fmt, tag, tags, toned, row, rows } from '../../../kit/records'
import { Editor } from '../../../kit/edits'
import { field, form, section } from '../../../kit/form'
import { worded } from '../../../shell/words/industry-words'
import { begunBy, may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { WSTOCK } from '../../../warehouse/stock/records'
import { usualPrices } from '../../energy-price'
import { goodsName } from '../../goods'
import { firstOf } from '../../orders/fields-and-marks'
import { isTouched } from '../../structure/layout'
import { fixed, goodsChoices, hourly, money, noRegister, toLineWork } from '../figures-and-marks'
import { ASSEMBLY_ROUTINGS } from '../records'

/**
 * Without any finished goods the page shows only the way to enter them: neither the list nor the
 * button for a new routing appears, because a routing has to name a product.
 */
export async function vAsmSetup() {
  const [goods] = await ready([ASSEMBLY_ROUTINGS], apiGet('/asm/goods'))
  drawPage(
    { back: toLineWork(), title: '⚙️ 组装工艺配置', sub: '组装工序 · 需要的半成品 · 定员' },
    callout(
      '· 每个成品可配置多道组装工序\n· 每道工序填需要的半成品/辅料及单件用量\n· 组装时按工艺自动汇总用料、校验库存',
    ),
    goods.length
      ? [
          rows(
            ASSEMBLY_ROUTINGS,
            (routing) => routingRow(routing, goods),
            empty('暂无组装工艺', begunBy('mes.edit')),
          ),
          may('mes.edit') && adding('＋ 新建组装工艺', () => show('vAsmEdit', '')),
        ]
      : noRegister(),
  )
}

function routingRow(routing: Stored<'assemblyRoutings'>, goods: FinishedGood[]) {
  const { code, name, steps, speed } = routing
  // These figures are totals for the whole routing, derived from its steps at each drawing. The
  // energy cost stands out in amber only when it is above 0.
  const { labor, costH, kw, flow } = hourlyFigures(routing)
  return row({
    title: name,
    text: [
      `${code} · ${steps.length} 道工序 · ${hourly(routing, goods)}`,
      tags(steps.map(({ seq, name }) => tag(`${seq}.${name}`, 'blue'))),
      `需料 ${partsOfSteps(routing).length} 种 ｜ 定员 ${labor} 人 ｜ 产能 ${fmt(speed)}/h`,
      tags(steps.map(({ name, workMode }) => tag(`${name} ${workMode}`))),
      html`能耗 ${toned(`${money(costH)}/h`, costH > 0 && 'amber')} ｜ 装机 ${fixed(kw, 1)} kW ｜ 风量
      ${fmt(flow)}`,
    ],
    open: may('mes.edit') ? () => show('vAsmEdit', code) : undefined,
  })
}

/** An empty code begins a new routing. */
export async function vAsmEdit(code: string) {
  const [goods] = await ready([ASSEMBLY_ROUTINGS, WSTOCK], apiGet('/asm/goods'))
  // Finds nothing for an empty code, and routing being undefined is what marks a new one in the
  // rest of this function: the title, the first step, the shape of the request and the message all
  // turn on it.
  const routing = ASSEMBLY_ROUTINGS.by('code').get(code)
  const title = `${routing ? '编辑' : '新建'}组装工艺`
  const head = { back: backTo('返回组装工艺', 'vAsmSetup'), title, sub: '工序 · 用料 · 定员' }
  if (!goods.length) return drawPage(head, noRegister())

  const general = form({
    prod: firstOf('成品', goodsChoices(goods)),
    speed: field.number('组装速度 件/小时', { value: routing?.speed ?? 1000, above: 0, required: true }),
    base: field.number('基准量', { value: routing?.base ?? 100, above: 0, required: true }),
  })
  // The choice of goods is built without a stored value, so the product of an existing routing is
  // set afterwards. Left out, editing would start from another product.
  if (routing) general.set({ prod: routing.prod })
  const steps = routing ? routing.steps.map((step) => stepForm(step)) : [stepForm()]
  // A copy, because adding and deleting change steps in place. With the same array on both sides,
  // the check in save would compare the list with itself and miss every added or deleted step.
  const opened = [...steps]
  const editor = new Editor()

  // The general fields are checked first, then the steps one after the other. The first step that
  // doesn't complete ends the saving before anything is sent.
  const save = () =>
    general.submit(async ({ prod, speed, base }) => {
      const entries: StepEntry[] = []
      for (const step of steps) {
        const values = await step.complete()
        if (!values) return
        entries.push(entryOf(values, step.parts))
      }
      // Steps that nobody has touched are sent as they stand, which leaves them out of the edit.
      const stored = routing?.steps as unknown as StepEntry[]
      // Length alone is not enough: deleting one of three steps and adding another gives three
      // again, but the new form is a different object from the one opened at that place. Any
      // touched form also counts as a change.
      const isKept =
        steps.length === opened.length && steps.every((step, at) => step === opened[at] && !isTouched(step))
      const entry = { prod, speed, base, steps: routing && isKept ? stored : entries }
      // When the steps are kept, both sides hold the very same stored list, so it shows no
      // difference. A new routing has nothing to compare with: edit stays undefined and the whole
      // entry is sent, without a code.
      const edit = routing && editor.edit<RoutingEntry>({ ...routing, steps: stored }, entry)
      await saved(apiPost('/asm/routing/save', edit ? { code, ...edit } : entry), {
        done: (now) => (routing ? '组装工艺已更新' : `组装工艺已新增：${now.code}`),
        next: () => show('vAsmSetup'),
      })
    })
  // The number in the title is the present position, so the later steps move up when one is
  // deleted. The delete button relies on the same position, which is why the panels must be drawn
  // again after each change.
  const stepPanel = (step: StepForm, at: number) =>
    card(
      `工序 ${at + 1}`,
      stack(
        sideBySide(step.fields('name', 'crew')),
        step.fields('workMode', 'mats'),
        sideBySide(step.fields('energy', 'rate', 'price')),
        sideBySide(step.fields('kw', 'motors', 'flow')),
        step.fields('desc'),
      ),
      button('删除', () => steps.splice(at, 1), 'small danger'),
    )
  // Drawn through a function, so that added and deleted steps show. The form object serves as the
  // key in repeat, which keeps the inputs of each step with their own form when one above them
  // goes.
  drawPage(() => [
    head,
    section('', general.fields()),
    heading(`组装工序（${steps.length}）`),
    repeat(steps, (step) => step, stepPanel),
    actionBar(
      button('＋ 添加工序', () => steps.push(stepForm())),
      button('保存组装工艺', save, 'main'),
    ),
  ])
}

type StepForm = ReturnType<typeof stepForm>
type EnergyType = keyof typeof ENERGY_UNITS

/**
 * Called without a step it makes a blank one with a crew of 1. The default holds only for a
 * missing argument, so a stored step without labor shows an empty crew.
 */
function stepForm(step: Partial<AssemblyStep> = { labor: { n: 1 } }) {
  const { name, labor, workMode = '人工+自动', mats = [], energy, motor, fan, desc } = step
  // A stored 0 is shown as a blank with its hint, and entryOf turns the blank back into 0, so
  // opening and saving leaves the figure the same.
  const figure = (label: string, value: number | undefined) =>
    field.number(label, { value: value || undefined, hint: label, min: 0 })
  const energies = (Object.keys(ENERGY_UNITS) as EnergyType[]).map((type) => [type, `耗${type}`] as const)
  // The names are looked up once and used twice: in the text the user edits and in the list that
  // codeOf compares with later. Different names in the two places would cost the parts their
  // codes.
  const parts = mats.map((part) => ({ ...part, name: goodsName(part) }))
  const fields = {
    name: field.text('工序名', { value: name, hint: '工序名 如 装袋', max: 40 }),
    crew: figure('定员', labor?.n),
    workMode: field.one('作业方式', ['自动', '人工', '人工+自动'], { value: workMode, required: true }),
    mats: field.text('需要半成品/辅料（每行：名称,单件用量,单位）', {
      value: parts.map((part) => `${part.name},${part.per},${part.unit}`).join('\n'),
      hint: worded('半成品·春联坯（已烫金）,1,副\nOPP 包装袋,1,个'),
      lines: 3,
      check(text) {
        // Written as a negation so that NaN is caught as well; a plain test for less than 0 would
        // let it through.
        const wrong = readParts(text).find(({ per }) => !(per >= 0))
        return wrong && `${wrong.name} 的单件用量请填不小于 0 的数字`
      },
    }),
    energy: field.select('能耗', energies, { value: energy?.type as EnergyType | undefined, none: '无能耗' }),
    rate: figure('耗量', energy?.rate),
    price: field.number('单价', { value: energy?.price || undefined, hint: '单价', above: 0 }),
    kw: figure('电机kW', motor?.kw),
    motors: field.number('台数', { value: motor?.n ?? 1, above: 0, required: true }),
    flow: figure('风量m³/h', fan?.flow),
    desc: field.text('工序说明', { value: desc, hint: '工序说明（可选）', max: 200 }),
  }
  const proposePrice = usualPrices(energy?.type)
  // Runs on changes of the draft and lets proposePrice fill in a price for the energy chosen. It
  // can refer to entry because it is called only once the form exists.
  const entry = form(fields, (draft) =>
    proposePrice(draft.energy, draft.price, (price) => entry.set({ price })),
  )
  return Object.assign(entry, { parts })
}

function entryOf(values: StepForm['draft'], before: readonly Part[]): StepEntry {
  const {
    name,
    crew = 0,
    workMode = '人工+自动',
    rate = 0,
    price = 0,
    kw = 0,
    motors = 0,
    flow = 0,
    desc,
  } = values
  // Copied because codeOf takes out what it has matched. The list of the form must stay complete
  // for another attempt if a saving fails.
  const left = [...before]
  const mats = readParts(values.mats).map((part) => ({ ...part, sku: codeOf(part, left) }))
  return { name, crew, workMode, mats, energy: values.energy ?? '', rate, price, kw, motors, flow, desc }
}

/** A part that stood there before keeps its code. The back end finds the others by their names. */
function codeOf({ name }: Part, left: Part[]) {
  const at = left.findIndex((part) => part.name === name)
  // Taking the match out lets two parts of the same name keep their own codes. With codes S1 and
  // S2 stored under one name, three such lines get S1, S2 and an empty code.
  return at < 0 ? '' : left.splice(at, 1)[0]!.sku
}
