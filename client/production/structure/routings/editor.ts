/** The editor of a routing: one card for each step. */
import { PLANNING } from '../../../../api/production/duties'
import { repeat } from 'lit-html/directives/repeat.js'
import { kindOf } from '../../../../api/production/floor/needs'
import { routingFault, stepOfDraft } from '../../../../api/production/structure/routing-drafts'
import { makesFew } from '../../../../api/production/structure/routing-rules'
import type { RoutingForm, RoutingStep } from '../../../../api/production/structure/routings'
import { html, stack, button, panel, heading, locked, sideBySide, toast } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { Editor } from '../../../kit/edits'
import { fmt } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { typing } from '../../../kit/half-written'
import { randomId } from '../../../kit/random'
import { inTrade } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { WSTOCK } from '../../../warehouse/stock/records'
import { withNames } from '../../goods'
import { drawGone } from '../layout'
import { routingOf, ROUTINGS } from '../records'
import { stepCard, type StepCard } from './step-card'

const USUAL_UNIT = inTrade('副', '件')

export const vRoutingNew = () => vRtEdit()

/**
 * Without a code this starts a new routing, with one it edits the routing found. A code that finds
 * nothing stops here, so that an edit of a vanished routing isn't mistaken for a new one.
 */
export async function vRtEdit(code = '') {
  await ready([ROUTINGS, WSTOCK])
  const before = routingOf(code)
  if (code && !before) return drawGone('工艺')
  const head = {
    back: backTo('返回工艺路线', 'vRouting'),
    title: before ? '编辑工艺路线' : '新增工艺路线',
    sub: '产品 · 基准 · 工序 · 投入产出 · 计价',
  }
  // Without the planning right the page ends in a notice, before any form is built.
  if (!may(PLANNING)) return drawPage(head, locked('工艺路线与工价由主管配置'))

  const product = form({
    prod: field.text('产品名称', {
      value: before?.prod,
      hint: inTrade('如 烫金窗花 20cm', '如 轴承座 φ80', '如 标准套装'),
      required: true,
      max: 100,
    }),
    base: field.number('基准数量', { value: before?.base ?? 10_000, above: 0, required: true }),
    unit: field.text('单位', { value: before?.unit ?? USUAL_UNIT, max: 20, required: true }),
  })
  // The steps as they are displayed. Their cards hold these very objects as `before`, which
  // `isArranged` relies on.
  const shown = (before?.steps ?? []).map(withNames)
  const cardOf = (key: string | number, number: number, step?: RoutingStep) => ({
    ...stepCard(number, step),
    key,
  })
  let cards = shown.map((step, at) => cardOf(step.id, at + 1, step))
  const editor = new Editor()
  // True while the cards match the saved steps one for one and in order. It compares objects, not
  // contents, so an added or removed step shows at once; typing inside a card is covered by
  // `isTouched`.
  const isArranged = () =>
    cards.length === shown.length && cards.every(({ before }, at) => before === shown[at])

  /** What was typed into steps that aren't saved yet needs their cards again. */
  const added = typing(
    () => ({ keys: cards.filter(({ before }) => !before).map(({ key }) => key) }),
    ({ keys = [] }) => {
      // The cards of unsaved steps are dropped first, so restoring doesn't double them. They are
      // then made again under their recorded keys.
      cards = cards.filter(({ before }) => before)
      keys.forEach(addStep)
    },
  )
  // Numbers go on from the last card. After removing step 2 of 3 the next is 4, so the cards left
  // keep distinct numbers; with no cards left it starts at 1.
  const addStep = (key: string | number) => void cards.push(cardOf(key, (cards.at(-1)?.number ?? 0) + 1))

  function enterStep() {
    addStep(randomId())
    added.touch()
  }

  function removeStep(removed: StepCard) {
    cards = cards.filter((each) => each !== removed)
    added.touch()
  }

  // Checks the product, then each card in turn, then the routing as a whole. Each failure ends the
  // save before a request is sent.
  const saveRouting = () =>
    product.submit(async ({ prod, base, unit }) => {
      const entered: RoutingForm['steps'] = []
      // An input that an earlier step puts out is semi-finished, whatever the stock says. This
      // works because `entered` grows step by step: if step 1 makes 纸板, step 2 finds it there when
      // it uses 纸板.
      const kindOfInput = (name: string) =>
        entered.some(({ outName }) => outName === name) ? '半成品' : kindOf({ name }, WSTOCK)
      for (const each of cards) {
        // Cards are checked one after another, and the first one refused stops the loop, so the
        // user deals with one card at a time.
        const draft = await each.checked()
        if (!draft) return
        entered.push(stepOfDraft(draft, unit, each.before, kindOfInput))
      }
      // Steps that nobody has touched are sent as they stand, which leaves them out of the edit.
      const steps = before && isArranged() && !cards.some((each) => each.isTouched()) ? before.steps : entered
      const fault = routingFault({ prod, steps })
      if (fault) return toast(fault, false)
      // Asks about the first step whose output looks small for the batch, since an amount per
      // piece is easily entered instead. The user can confirm it or go back to the form.
      const few = entered.find((step) => makesFew({ routing: { base, unit }, step }))
      if (few) {
        const made = `${fmt(few.outQty)} ${few.outUnit}`
        const question = `「${few.name}」一批 ${fmt(base)} ${unit}，只产出 ${made}，对吗？\n产出数量按整批填，不按单件`
        if (!(await ask(question, '没错'))) return
      }
      const routing = { prod, base, unit, steps }
      // An edit sends the code and the difference from the saved form; a new routing is sent
      // whole.
      const body = before ? { code, ...editor.edit<RoutingForm>(formOf(before), routing) } : routing
      await saved(apiPost('/route/save', body), {
        done: (made) => (before ? '工艺路线已更新' : `工艺路线已新增：${made.code}`),
        next: () => show('vRouting'),
      })
    })
  // The page is given as a function so that each drawing reads `cards` afresh; adding and removing
  // steps assigns or extends that list. Cards are keyed by object, which lets the remaining ones
  // keep their place in the page.
  drawPage(() => [
    head,
    panel(stack(product.fields('prod'), sideBySide(product.fields('base', 'unit')))),
    html`<div id="${added.id}-steps">${heading(`工序配置（${before?.steps.length ?? 0}）`)}</div>`,
    html`${repeat(
      cards,
      (each) => each,
      (each) => html`<div data-record=${each.key}>${each.view(() => removeStep(each))}</div>`,
    )}`,
    button('＋ 增加工序', enterStep, cards.length ? '' : 'main'),
    button('保存工艺路线', saveRouting, cards.length ? 'main' : ''),
  ])
}

/**
 * Picks out only what the form can change, so that other properties of a saved routing, such as
 * its code, stay out of the comparison.
 */
const formOf = ({ prod, base, unit, steps }: RoutingForm): RoutingForm => ({ prod, base, unit, steps })
