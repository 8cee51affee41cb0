/** The administrators' choice of who sees what the stock costs. */
import { html } from 'lit-html'
import type { PriceRight } from '../../../api/warehouse/price-rights'
import { myConfirm } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { roleName } from '../../shell/session/user'
import { named } from './pieces'

/**
 * Opens a dialog with one checkbox for each person in the fetched list. If the list can't be
 * fetched, a toast says so and no dialog opens. A tick is posted as soon as it changes, so the
 * answer to the dialog itself saves nothing.
 */
export async function choosePriceRights() {
  const reply = await here(apiGet('/stock/perm'))
  if (!reply.ok) return toast('加载失败', false)
  return myConfirm(
    '🔐 谁可以看库存金额',
    html`<div class="wms-rights">${reply.data.list.length ? reply.data.list.map(rightRow) : '没有人员'}</div>
      <p class="note">
        管理员/总经理默认可见，不可取消。勾选的人能看到单价、库存金额和出入库单金额（仓管一般不开）。
      </p>`,
  )
}

/**
 * The box of an administrator is ticked and locked whatever `see_price` says. For others only a 1
 * ticks it, the same value that `setPriceRight` sends for a tick.
 */
function rightRow({ user_id, name, dept, role, see_price }: PriceRight) {
  return html`<label>
    <input
      type="checkbox"
      .checked=${role === 'admin' || see_price === 1}
      ?disabled=${role === 'admin'}
      @change=${(event: Event) => setPriceRight(user_id, (event.target as HTMLInputElement).checked)}
    />
    <span>${named(name, `${dept ? `${dept} · ` : ''}${roleName(role)}`)}</span>
  </label>`
}

function setPriceRight(user_id: number, on: boolean) {
  const request = apiPost('/stock/perm/set', { user_id, see_price: on ? 1 : 0 })
  return saved(request, { done: `已${on ? '开放' : '关闭'}金额查看` })
}
