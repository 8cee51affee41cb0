import { page } from '../../client/kit/page'
import { row, rows } from '../../client/kit/records'
import { drawScreen } from '../../client/shell/routing/routing'

/** Draws 1,000 records as any screen does; each turn, every one of them has changed. */
export function drawRows(turn: number) {
  const list = Array.from({ length: 1000 }, (_, i) =>
    row({
      icon: '📦',
      title: `订单 ${turn}-${i}`,
      text: `${i * turn} 件 · 交期 2026-02-${(turn % 28) + 1}`,
      end: turn + i,
      open: () => {},
    }),
  )
  drawScreen(page({ title: '订单' }, rows(list)))
}
