/** Step codes as files, and the panel at the foot of the screen that offers the last file again. */
import { stepCode } from '../../../../api/production/floor/step-codes'
import type { Routing, RoutingStep } from '../../../../api/production/structure/routings'
import { html, actions, button, card, note, type View, toast } from '../../../kit/page'
import { $ } from '../../../kit/dom'
import { part } from '../../../kit/drawing'
import { drawAgain } from '../../../kit/following'
import { saveLink } from '../../../kit/files'
import { qrPngDataUrl } from '../../../kit/qr'
import { stepTitle } from '../labels'
import { cardSheet, stepPage } from './cards'
import { pdfFromCanvases } from './pdf'

/** One for each opening of a screen, which draws `panel()` last. */
export function downloads() {
  // Stays undefined until the first file has been made; each later one replaces it.
  let result: View

  // Scrolling waits for a timeout so that the redrawn panel can be in the document by then. The
  // `?.` covers a screen that has been left meanwhile.
  function showResult(title: string, body: View) {
    result = html`<div class="floor-result">${card(title, body)}</div>`
    drawAgain()
    setTimeout(() => $('.floor-result')?.scrollIntoView({ behavior: 'smooth', block: 'center' }))
  }

  function offerPng(address: string, name: string, tip: View) {
    // Runs once by itself and again from the button. If saving throws, the picture is still shown
    // below, which is what the message about a long press counts on.
    const save = () => {
      try {
        saveLink(name, address)
        toast(`已保存：${name}`)
      } catch {
        toast('请长按图片保存到相册', false)
      }
    }
    save()
    showResult(
      '✅ 图片已生成',
      html`<img src=${address} alt=${name} />
        <p class="note">${tip}</p>
        ${button('⬇ 保存图片', save, 'main')}`,
    )
  }

  /** `describe` gets the file's size in KB. */
  async function offerPdf(
    routings: Routing[],
    name: string,
    title: string,
    describe: (size: number) => string[],
  ) {
    // `cardsOf` is a generator, so a page is drawn only when the PDF asks for it. One page takes
    // 1240 × 1754 × 4 bytes, about 8.7 MB, which a long batch couldn't hold all at once.
    const file = await pdfFromCanvases(cardsOf(routings))
    if (!file) return toast('生成失败', false)
    // The address is kept while the page lives: a window that shows the file may still need it.
    const address = URL.createObjectURL(file)
    const save = () => saveLink(name, address)
    save()
    toast(`PDF 已生成：${name}`)
    showResult(title, [
      describe(Math.round(file.size / 1024)).map((line) => note(line)),
      actions(
        button('📄 打开 PDF', () => window.open(address, '_blank')),
        button('⬇ 保存 PDF', save, 'main'),
      ),
    ])
  }

  return {
    // Hands over a function, not the present value, so that a later drawing finds the newest
    // `result`.
    panel: () => part(() => result),

    dlStepQR(routing: Routing, step: RoutingStep) {
      // The same text is encoded in the picture and passed along as `code`.
      const code = stepCode(routing.code, step)
      const sub = `${routing.prod} · ${step.workMode}`
      offerPng(
        qrPngDataUrl(code, { cell: 20, title: stepTitle(step), sub, code }),
        `工序二维码-${routing.code}-${step.seq}-${step.name}.png`,
        html`手机上也可<b>长按图片</b>保存到相册；电脑上点按钮直接下载`,
      )
    },

    dlStepQRAll(routing: Routing) {
      const count = routing.steps.length
      offerPng(
        cardSheet(routing).toDataURL('image/png'),
        `工序二维码-${routing.code}-全部${count}道.png`,
        `一张图包含全部 ${count} 道工序，A4 打印后可剪开分别贴到工位；手机上可长按保存`,
      )
    },

    // Shares `offerPdf` with the batch, as a list of one routing.
    dlStepQRPdf(routing: Routing) {
      const count = routing.steps.length
      return offerPdf(
        [routing],
        `工序二维码-${routing.code}-${count}页.pdf`,
        `📄 PDF 已生成（${count} 页 A4）`,
        (size) => ['每页一张工序码，A4 直接打印，剪开贴工位', `大小 ${size} KB`],
      )
    },

    async dlQrBatchPdf(routings: Routing[]) {
      // Counted before the slow part, so the first message, the file's name and the summary agree.
      const [count, pages] = [routings.length, pagesOf(routings)]
      // Stops only an empty choice. Routings that have no steps at all get past it, yield no page
      // and end in the failure message of `offerPdf`.
      if (!count) return toast('请先勾选工艺', false)
      toast(`正在生成 ${count} 条工艺的二维码 PDF…`)
      return offerPdf(
        routings,
        `工序二维码-批量-${count}条工艺-${pages}页.pdf`,
        '📄 批量 PDF 已生成',
        (size) => [
          `${count} 条工艺 · ${pages} 页 A4 · ${size} KB`,
          ...routings.map(({ prod, steps }) => `· ${prod}（${steps.length} 页）`),
        ],
      )
    },
  }
}

/**
 * One page for each step, which must match what `cardsOf` yields: routings of 3 and 5 steps make 8
 * pages.
 */
export const pagesOf = (routings: readonly Routing[]) => routings.flatMap(({ steps }) => steps).length

/**
 * Keeps the order of the routings given, and within each that of its steps.
 */
function* cardsOf(routings: Routing[]) {
  for (const routing of routings) for (const step of routing.steps) yield stepPage(routing, step)
}
