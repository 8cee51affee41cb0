/** What stands over a screen: sheets, dialogs and menus, and the questions that are awaited. */
import { following } from './following'
import type { typing } from './half-written'
import { html, type View } from './page'
import { render } from './render'

export interface Layer {
  /** Draws the layer again, after what it shows has changed. */
  redraw(): void
  /** What it asked for is done, or was given up by "取消". */
  close(): void
  /** Its user goes away: what they have typed in its forms stands there again when it is opened anew. */
  leave(): void
}

export interface Options {
  /** Opening another layer of the same id replaces this one. */
  id?: string
  /** `sheet` rises from the bottom, `box` stands in the middle, `full` takes the whole screen. */
  as?: 'sheet' | 'box' | 'full'
  /** A tap outside doesn't close it, and the escape key only does what its "×" does. */
  firm?: boolean
  /** Runs once when the layer has gone, in whatever way. */
  closed?: () => void
}

const open = new Map<string, Layer>()
const layers = new WeakMap<Element, Layer>()

/** What it asked for is done. */
export const closeLayer = (dialog: Element) => layers.get(dialog)?.close()

/** Puts a layer over the page. `view` is asked at each drawing, and given the layer: nothing that it holds begins there. */
export function layer(view: (layer: Layer) => View, { id, as = 'sheet', firm, closed }: Options = {}): Layer {
  if (id) open.get(id)?.leave()
  const dialog = document.createElement('dialog')
  dialog.className = as
  if (id) dialog.id = id
  const self: Layer = {
    redraw: () => void render(view(self), dialog),
    close() {
      dialog.dispatchEvent(new Event('finished'))
      self.leave()
    },
    leave() {
      if (!dialog.isConnected) return
      dialog.close()
      dialog.remove()
      following.delete(self.redraw)
      if (id && open.get(id) === self) open.delete(id)
      holdPage()
      closed?.()
    },
  }
  dialog.addEventListener('cancel', (event) => {
    if (event.target !== dialog) return
    event.preventDefault()
    if (firm) dialog.querySelector<HTMLElement>('.sheet-head [aria-label="关闭"]')?.click()
    else self.leave()
  })
  // The browser may close it without asking, when the escape key is pressed again and again.
  dialog.addEventListener('close', () => {
    if (firm && dialog.isConnected) dialog.showModal()
    else self.leave()
  })
  // Only a tap that begins and ends on the backdrop closes: not a selection dragged out of a field.
  let pressed: EventTarget | null = null
  dialog.addEventListener('pointerdown', (event) => (pressed = event.target))
  dialog.addEventListener('click', (event) => {
    if (!firm && event.target === dialog && pressed === dialog && isOutside(dialog, event)) leaveLayer(dialog)
  })
  layers.set(dialog, self)
  self.redraw()
  following.add(self.redraw)
  document.body.append(dialog)
  dialog.showModal()
  if (id) open.set(id, self)
  holdPage()
  return self
}

/** Like the escape key, this leaves a dialog open that must be answered. */
export function leaveLayer(dialog: HTMLDialogElement) {
  if (dialog.open) dialog.dispatchEvent(new Event('cancel', { cancelable: true }))
}

/** The dialog's own padding belongs to it; only the backdrop is outside. */
function isOutside(dialog: HTMLElement, { clientX: x, clientY: y }: MouseEvent) {
  const { left, right, top, bottom } = dialog.getBoundingClientRect()
  return x < left || x > right || y < top || y > bottom
}

/** The page doesn't scroll under a layer, and doesn't jump where a scroll bar goes. */
function holdPage() {
  const root = document.documentElement
  const held = document.querySelector('dialog[open]') !== null
  if (held && innerWidth > root.clientWidth) root.classList.add('had-bar')
  root.classList.toggle('held', held)
  if (!held) root.classList.remove('had-bar')
}

/** A phone's keyboard covers the lower part of the page: layers stand above it. */
window.visualViewport?.addEventListener('resize', () => {
  const { height, offsetTop, scale } = window.visualViewport!
  const covered = scale === 1 ? Math.max(0, innerHeight - height - offsetTop) : 0
  document.documentElement.style.setProperty('--keyboard', `${covered}px`)
})

/** A message that waits to be read. `other` is what else its reader may do now. */
export function say(text: View, other?: readonly [text: string, act: () => unknown]): Promise<void> {
  return new Promise((done) => {
    layer(
      (box) =>
        html`<div class="box-body">
          <p class="lines">${text}</p>
          <div class="actions">
            ${other && html`<button type="button" class="btn" @click=${() => (box.close(), other[1]())}>${other[0]}</button>`}
            <button class="btn main" autofocus @click=${box.close}>知道了</button>
          </div>
        </div>`,
      { as: 'box', closed: done },
    )
  })
}

/** A question; true when the user agrees. */
export function ask(text: View, yes = '确定'): Promise<boolean> {
  return new Promise((done) => {
    let answer = false
    layer(
      (box) =>
        html`<div class="box-body">
          <p class="lines">${text}</p>
          <div class="actions">
            <button type="button" class="btn" @click=${box.close}>取消</button>
            <button class="btn main" autofocus @click=${() => ((answer = true), box.close())}>${yes}</button>
          </div>
        </div>`,
      { as: 'box', closed: () => done(answer) },
    )
  })
}

/** A figure far above the awaited one may be a slip of the finger, so its user is asked. */
export const isMeant = async (typed: number, awaited: number, question: View) =>
  typed <= 1.1 * awaited || ask(question)

let keep: typeof typing | undefined
/** What keeps half-written forms loads with the session, and keeps the answers of `askText` from then on. */
export const keepAnswers = (keeping: typeof typing) => void (keep = keeping)

/**
 * A question for one line of text; null when the user cancels. What they have typed is kept like that of a form, unless it
 * is `secret`.
 */
export function askText(
  text: View,
  value = '',
  { password = false, secret = false } = {},
): Promise<string | null> {
  return new Promise((done) => {
    let answer: string | null = null
    let typed = value
    const fill = (before: { answer?: string }) => {
      typed = before.answer!
      box.redraw()
    }
    const entry =
      secret || password ? undefined : keep?.(() => ({ answer: typed }), fill, { about: { answer: value } })
    const type = ({ target }: Event) => {
      typed = (target as HTMLInputElement).value
      entry?.touch()
    }
    const box = layer(
      (box) => {
        const submit = (event: SubmitEvent) => {
          event.preventDefault()
          answer = new FormData(event.target as HTMLFormElement).get('answer') as string
          if (entry?.state === 'typed') entry.state = 'checked'
          box.close()
        }
        return html`<form id="${entry?.id}-form" class="box-body" @submit=${submit}>
          <label class="lines" for="answer">${text}</label>
          <input
            id="answer"
            name="answer"
            class="search"
            type=${password ? 'password' : 'text'}
            autocomplete=${password ? 'current-password' : 'off'}
            autofocus
            .value=${typed}
            @input=${type}
          />
          <div class="actions">
            <button class="btn" type="button" @click=${box.close}>取消</button>
            <button class="btn main">确定</button>
          </div>
        </form>`
      },
      { as: 'box', closed: () => done(answer) },
    )
    // What is preset can be typed over, or copied.
    document.querySelector<HTMLInputElement>('dialog:last-of-type #answer')?.select()
  })
}

/** A question that is answered by one of a few choices; nothing when the user cancels. */
export function askWhich<Key>(
  text: View,
  choices: readonly (readonly [key: Key, text: View])[],
): Promise<Key | undefined> {
  return new Promise((done) => {
    let answer: Key | undefined
    const choose = (box: Layer, key: Key) => {
      answer = key
      box.close()
    }
    layer(
      (box) => [
        html`<p class="menu-title question">${text}</p>`,
        choices.map(
          ([key, label]) =>
            html`<button class="menu-item" @click=${() => choose(box, key)}>${label}</button>`,
        ),
        html`<button class="menu-item cancel" @click=${box.close}>取消</button>`,
      ],
      { closed: () => done(answer) },
    )
  })
}

/**
 * A question about something that can't be taken back; `then` runs after the user confirms. Without them, the text only
 * informs and waits to be read. Where `then` only leads on to what comes next, it is 'onward', and there is nothing to
 * cancel.
 */
export function myConfirm(
  title: View,
  msg: View,
  ...action: [] | [yes: string, then: () => unknown, kind?: 'onward']
) {
  const [yes, then, kind] = action
  const confirm = (box: Layer) => {
    box.close()
    then?.()
  }
  layer(
    (box) =>
      html`<div class="box-body">
        <h2>${title}</h2>
        <div class="lines">${msg}</div>
        <div class="actions">
          ${
            yes
              ? html`<button type="button" class="btn" @click=${box.close}>
                    ${kind ? '知道了' : '取消'}
                  </button>
                  <button class="btn ${kind ? 'main' : 'danger'}" @click=${() => confirm(box)}>
                    ${yes}
                  </button>`
              : html`<button class="btn main" autofocus @click=${box.close}>知道了</button>`
          }
        </div>
      </div>`,
    { id: 'cfOv', as: 'box' },
  )
}

/** A sheet with a title and a "×"; `view` draws what it holds. `as: 'box'` puts it into the middle. */
export function sheet(title: View, view: (layer: Layer) => View, options: Options = {}): Layer {
  return layer(
    (self) =>
      html`<div class="sheet-head">
          <h2>${title}</h2>
          <button class="icon" aria-label="关闭" @click=${self.leave}>×</button>
        </div>
        ${view(self)}`,
    options,
  )
}

type Choice = readonly [text: View, act: () => unknown, kind?: 'danger']

/** A menu of actions that rises from the bottom, "取消" last. */
export function menu(title: View, choices: readonly (Choice | false)[]) {
  layer((self) => [
    !!title && html`<p class="menu-title">${title}</p>`,
    choices
      .filter((choice) => choice !== false)
      .map(
        ([text, act, kind]) =>
          html`<button class="menu-item ${kind ?? ''}" @click=${() => (self.close(), act())}>
            ${text}
          </button>`,
      ),
    html`<button class="menu-item cancel" @click=${self.close}>取消</button>`,
  ])
}
