/** The choice of the work order on which a step's pieces count. */
import { ifReached } from './records'
import type { StepOrder } from '../../../api/production/floor/step-dispatches'
import { fmt } from '../../kit/records'
import { field } from '../../kit/form'
import { apiGet } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'

const NONE = '—'

/** The only one that fits is chosen already. Of several, the user says which. */
export function orderField(
  orders: () => readonly StepOrder[],
  value = orderPreset(orders()),
  when?: () => boolean,
) {
  const choices = () => [
    ...orders().map(
      ({ no, prod, qty, done, apart }) =>
        [
          no,
          `${no} · ${prod}（${apart ? `按「${apart}」计，无法折算，只计工资` : done < qty ? `已报 ${fmt(done)}/${fmt(qty)}` : '已报满，还有件数没计工资'}）`,
        ] as const,
    ),
    [NONE, orders().length ? '不计入工单' : '提交时自动匹配'] as const,
  ]
  return field.select<string>('关联工单', choices, { value, when, required: '请选择关联工单' })
}

/** What the worker was given counts, and the others are there for who helps out. */
export function orderPreset(orders: readonly StepOrder[]) {
  const own = orders.filter(({ isOwn }) => isOwn)
  const [only, another] = own.length ? own : orders.filter(({ isByRouting }) => isByRouting)
  if (another) return undefined
  return only?.no ?? NONE
}

/** What is sent of the choice. Where none could be offered, as without a network, the back end finds the order or asks. */
export function orderChosen(orders: readonly StepOrder[], chosen?: string) {
  if (!orders.length) return undefined
  return chosen === NONE ? '' : chosen
}

/** The work orders that fit a step. */
export const loadOrdersAt = (code: string) =>
  ifReached(apiGet(`/floor/step-orders?${new URLSearchParams({ code })}`), [])

interface DispatchForm {
  draft: { wo?: string; qty?: number }
  set(values: DispatchForm['draft']): void
}

/** The choice for a dispatch, which is there only where several work orders fit, and the quantity that its form proposes. */
export function dispatchOrders(form: () => DispatchForm) {
  let [at, orders]: [string, StepOrder[]] = ['', []]
  const fitting = () => orders.filter(({ isByRouting }) => isByRouting)
  const isOpen = () => fitting().length > 1
  let proposed = { for: '', qty: undefined as number | undefined }
  /**
   * For the order that is chosen, or the only one: what no colleague has handed out and nobody has reported. What the user has
   * typed stays.
   */
  function propose() {
    const { wo, qty } = form().draft
    const order = isOpen() ? orders.find(({ no }) => no === wo) : fitting()[0]
    const key = `${at} ${order?.no}`
    if (key === proposed.for || (qty !== undefined && qty !== proposed.qty)) return
    proposed = { for: key, qty: order?.left || undefined }
    if (proposed.qty !== qty) form().set({ qty: proposed.qty })
  }
  return {
    field: orderField(() => orders, undefined, isOpen),
    sent: (chosen?: string) => (isOpen() ? orderChosen(orders, chosen) : undefined),
    /** For each change of the form, whose step this is now. What was chosen stays while it is there, as after a reload. */
    async follow(code: string) {
      if (code === at) return propose()
      at = code
      const { data } = await here(loadOrdersAt(code))
      if (code !== at) return
      orders = data
      form().set({ wo: fitting().find(({ no }) => no === form().draft.wo)?.no })
      propose()
    },
  }
}
