/** Where an administrator arranges the company's workbench. */
import { live } from 'lit-html/directives/live.js'
import { editOf } from '../../../api/edits'
import type { Layout } from '../../../api/workbench/workbench'
import { html, actionBar, button, links, moveButtons, toast } from '../../kit/page'
import { type Layer, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { manageBanners } from './banner-manager'
import { editCards } from './card-editor'
import { redraw } from '../../shell/routing/routing'
import { DASHBOARD } from '../dashboard'
import { type Placed, placed, type Tile } from './layout'

/**
 * The draft is a Layout, as it is stored. For drawing, placed turns it into tiles, and layoutOf
 * turns these back after each change.
 */
export function editLayout(tiles: readonly Tile[]) {
  const before = DASHBOARD.layout ?? []
  // Also serves the button 恢复默认分区, which saves an empty layout and passes over the draft.
  const keep = (layout: Layout, box: Layer) =>
    saved(apiPost('/dashboard/layout', editOf({ layout: before }, { layout })), {
      alert: true,
      next: () => (toast('✅ 工作台已更新'), box.close(), redraw()),
    })

  // A hidden crm before a shown erp becomes [{ k: 'crm', s: 0 }, { k: 'erp', s: 1 }]; the position
  // in the list is the order.
  const layoutOf = (list: readonly Placed[]): Layout =>
    list.map(({ key, shown }) => ({ k: key, s: shown ? 1 : 0 }))
  const lines = (layout: Layout, change: (next: Layout) => void) => {
    // These are fresh copies at each draw, so the move buttons and the switch may alter them in
    // place. Neither the tiles nor the draft changes until changed hands on a new layout; an
    // alteration without that call would be lost.
    const list = placed(tiles, layout)
    const changed = () => change(layoutOf(list))
    const line = (tile: Placed, at: number) =>
      row({
        title: `${tile.icon} ${tile.label}`,
        end: links(
          moveButtons(list, at, tile.label, changed),
          html`<input
            type="checkbox"
            class="switch"
            aria-label="显示${tile.label}"
            .checked=${live(tile.shown)}
            @change=${() => ((tile.shown = !tile.shown), changed())}
          />`,
        ),
      })
    return rows(list.map(line))
  }
  // Going through placed gives the form an entry for every tile passed in, even when no layout is
  // stored. Tiles that the stored one doesn't name come last, switched on.
  const entry = form({
    layout: field.custom(
      '上下移动调整顺序，关闭开关隐藏入口',
      layoutOf(placed(tiles, DASHBOARD.layout)),
      lines,
    ),
  })
  sheet('编辑工作台', (box) => [
    html`<div class="buttons">
      ${button('🖼 企业风采', manageBanners, 'small')} ${button('🧩 行业卡片', editCards, 'small')}
      ${!!DASHBOARD.layout?.length && button('恢复默认分区', () => keep([], box), 'small')}
    </div>`,
    entry.fields(),
    actionBar(
      button('取消', box.close),
      button('保存布局', () => keep(entry.draft.layout, box), 'main'),
    ),
  ])
}
