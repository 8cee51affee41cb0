/** One PDF with the step codes of several routings. */
import { actionBar, actions, button, empty } from '../../../kit/page'
import { fmt, kpi, kpis, row, rows } from '../../../kit/records'
import { ready } from '../../../shell/requests/service'
import { backTo, drawPage, to } from '../../../shell/routing/routing'
import { onReload } from '../../../shell/storage/lists'
import { routingOf, ROUTINGS } from '../../structure/records'
import { downloads, pagesOf } from './downloads'

/** Whether each routing is ticked, in the order in which they were first touched: the PDF has that order. */
const TICKED = new Map<string, boolean>()
// The map belongs to the module, so the ticks survive leaving the screen and are dropped only
// here.
onReload(() => TICKED.clear())

export async function vQrBatch() {
  await ready([ROUTINGS])
  // Made once, outside the drawing function, so that drawing again after a tick keeps the file
  // last offered.
  const files = downloads()
  // Unticking stores false instead of deleting the key, and a Map keeps a key's place when it is
  // set again. After ticking B, then A, then B off and on, the PDF still begins with B.
  const tick = (routings: readonly { code: string }[], ticked: boolean) => {
    for (const { code } of routings) TICKED.set(code, ticked)
  }
  drawPage(() => {
    // Both an unticked code and one whose routing is no longer found become an empty array, which
    // `flatMap` drops. The rest keep the order of the map.
    const chosen = [...TICKED].flatMap(([code, ticked]) => (ticked && routingOf(code)) || [])
    const pages = pagesOf(chosen)
    // With nothing chosen the button merely loses its emphasis; `dlQrBatchPdf` itself answers an
    // empty choice with a message.
    const exporting = button(
      `📄 导出 PDF（${chosen.length} 条工艺 · ${pages} 页）`,
      () => files.dlQrBatchPdf(chosen),
      chosen.length ? 'main' : '',
    )
    return [
      {
        back: backTo('返回工艺路线', 'vRouting'),
        title: '📄 批量导出工序码',
        sub: '勾选工艺 → 打包成一个 PDF',
      },
      kpis(
        kpi('工艺总数', ROUTINGS.length, '条', '可选'),
        kpi('工序总数', pagesOf(ROUTINGS), '道', '全部'),
        kpi('已选工艺', chosen.length, '条'),
        kpi('PDF 页数', pages, '页', 'A4'),
      ),
      actions(
        button('全选', () => tick(ROUTINGS, true)),
        button('清空', () => tick(ROUTINGS, false)),
      ),
      rows(
        ROUTINGS,
        (routing) => {
          const { code, prod, steps, base, unit } = routing
          const ticked = TICKED.get(code) ?? false
          return row({
            title: prod,
            text: [
              `${code} · ${steps.length} 道工序 · 基准 ${fmt(base)} ${unit}`,
              steps.map(({ seq, name }) => `${seq}.${name}`).join(' → '),
            ],
            ticked,
            edge: ticked ? '#4338ca' : undefined,
            open: () => tick([routing], !ticked),
          })
        },
        empty('还没有工艺路线', button('工艺路线', to('vRouting'), 'small main')),
      ),
      files.panel(),
      actionBar(exporting),
    ]
  })
}
