/** Where an administrator changes the industry's cards. */
import { live } from 'lit-html/directives/live.js'
import { OFFERED_ACTIONS, TOOL_CARDS } from '../../../api/workbench/card-actions'
import { editOf } from '../../../api/edits'
import type { Card } from '../../../api/workbench/workbench'
import { html, actionBar, button, moveButtons, callout, toast } from '../../kit/page'
import { ask, type Layer, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw } from '../../shell/routing/routing'
import { DASHBOARD } from '../dashboard'

/**
 * The form works on a draft, and nothing reaches the server before save or reset. Both close the
 * sheet and redraw the workbench only after the request has succeeded.
 */
export async function editCards() {
  const cards = await loaded(apiGet('/ind/cards'))
  if (!cards) return
  const { list, default_cards } = cards
  // A deep copy, because moveButtons is handed the very array that the form holds. Without the
  // copy, a change made in place could alter both sides of the comparison that save gives to
  // editOf.
  const before = structuredClone(list)
  const next = (box: Layer) => (box.close(), redraw())
  // It reads entry, which is declared further down; that works because save runs only on a tap,
  // when entry is already set.
  const save = (box: Layer) => {
    // Cards with an empty or blank name are dropped without a message: of three cards with one
    // unnamed, two are sent. If none is left, nothing is sent and the sheet stays open.
    const items = entry.draft.cards.filter(({ name }) => name.trim())
    if (!items.length) return toast('至少保留一张卡片', false)
    return saved(apiPost('/ind/cards/save', editOf({ items: before }, { items })), {
      done: ({ count }) => `已保存 ${count} 张`,
      next: () => next(box),
    })
  }
  // The draft isn't sent here, so changes not yet saved are lost together with the stored cards.
  const reset = async (box: Layer) => {
    if (!(await ask('恢复成行业默认卡片？当前自定义会清空'))) return
    await saved(apiPost('/ind/cards/reset'), { done: '已恢复默认', next: () => next(box) })
  }

  // A company without cards of its own starts from the industry's. In that case before is still
  // the empty list, so on saving, the defaults count as additions.
  const entry = form({
    cards: field.custom('名称、图标、入口都能改，改完点保存', list.length ? list : default_cards, cardFields),
  })
  sheet('自定义工作台卡片', (box) => [
    !!DASHBOARD.layout?.length &&
      callout('工作台正在使用自定义布局，恢复默认分区后才会显示这些卡片', 'amber'),
    entry.fields(),
    button('恢复行业默认', () => reset(box), 'small'),
    actionBar(button('保存', () => save(box), 'main')),
  ])
}

/**
 * Draws the rows from the draft and reports each change as a whole list through change. The live
 * bindings compare with what the field really holds, so a field that was typed in still follows
 * the draft.
 */
function cardFields(cards: Card[], change: (next: Card[]) => void) {
  // Replaces one card with a merged copy at the same place: set(1, { name: 'A' }) keeps the second
  // card's icon and action, and leaves the old list as it was.
  const set = (at: number, part: Partial<Card>) => change(cards.with(at, { ...cards[at]!, ...part }))
  const block = (card: Card, at: number) =>
    html`<div class="card-block field">
      <input
        aria-label="图标"
        maxlength="16"
        .value=${live(card.icon)}
        @input=${(event: Event) => set(at, { icon: valueOf(event) })}
      />
      <input
        aria-label="名称"
        placeholder="卡片名称"
        maxlength="20"
        .value=${live(card.name)}
        @input=${(event: Event) => set(at, { name: valueOf(event) })}
      />
      <select aria-label="入口" @change=${(event: Event) => set(at, { act: valueOf(event) })}>
        ${choices(card.act).map(
          ([act, label]) => html`<option value=${act} .selected=${live(act === card.act)}>${label}</option>`,
        )}
      </select>
      <span>
        ${moveButtons(cards, at, card.name, () => change(cards))}
        <button class="icon" aria-label="删除" @click=${() => change(cards.toSpliced(at, 1))}>×</button>
      </span>
    </div>`
  // The new card already holds the first offered action, so its select matches from the start.
  // Until it has a name, save leaves it out.
  const add = () => change([...cards, { icon: '📌', name: '', act: OFFERED_ACTIONS[0][0] }])
  return [cards.map(block), button('＋ 添加卡片', add, 'small')]
}

/** A card may hold an action that the list doesn't offer; it stays until another is chosen. */
function choices(act: string): (readonly [act: string, label: string])[] {
  // Without the added entry, no option would match the card's action and the select would show one
  // that the card doesn't have. An action that TOOL_CARDS doesn't know either is labelled 原有入口.
  return OFFERED_ACTIONS.some(([offered]) => offered === act)
    ? [...OFFERED_ACTIONS]
    : [...OFFERED_ACTIONS, [act, TOOL_CARDS[act as keyof typeof TOOL_CARDS] ?? '原有入口']]
}

const valueOf = (event: Event) => (event.target as HTMLInputElement | HTMLSelectElement).value
