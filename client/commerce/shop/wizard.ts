/** Opens a shop in four steps: its trade, its name, its first products, its address. */
import { html, button } from '../../kit/page'
import { ask, layer } from '../../kit/dialogs'
import { redraw } from '../../shell/routing/routing'
import { chooseTrade, firstProducts, nameShop, type Opening, share, type Wizard } from './wizard-steps'
import { progress } from '../../kit/records'

export async function shWizard(): Promise<void> {
  let step = 0
  const opening: Opening = {}
  const wizard: Wizard = {
    next: () => step++,
    backButton: () => button('上一步', () => step--),
    finish() {
      void leave()
      step = 3
      // Nothing can be lost any more, so the last step stands on a sheet that a tap outside closes.
      box = layer(view, { id: 'shWizard' })
    },
    leave,
  }

  /** The screen below may still say that there is no shop. */
  async function leave() {
    box.close()
    if (opening.shop) await redraw()
  }

  const products = firstProducts(opening, wizard)
  const steps = [
    [
      '你是做什么的？',
      '选一个最接近的，我们会配好店铺风格和默认分类',
      chooseTrade(opening, wizard, products.suggestCategory),
    ],
    ['给你的店起个名字', '这个名字会显示在店铺首页和分享链接上', nameShop(opening, wizard)],
    ['上第一批商品', '三种方式，选一个就行', products.view],
    ['🎉 店铺开好了', '把链接发给客户，或者让他扫码进店', () => share(opening, () => box.close())],
  ] as const

  function view() {
    const [title, sub, body] = steps[step]!
    const close = async () =>
      step === 3 ? box.close() : (await ask('退出向导？已填写的内容不保存')) && leave()
    return html`<div class="stacked">
      ${progress(step + 1, steps.length)}
      <div>
        <div class="sheet-head">
          <h2>${title}</h2>
          <button class="icon" aria-label="关闭" @click=${close}>×</button>
        </div>
        <p class="note">${sub}</p>
      </div>
      ${body()}
    </div>`
  }

  let box = layer(view, { id: 'shWizard', firm: true })
}
