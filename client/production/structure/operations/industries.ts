/** Choosing an industry, whose standard operations are then filled in. */
import type { Reply } from '../../../../api/contract'
import type { Industry } from '../../../../api/shell/industries'
import { button, type View } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { row, rows } from '../../../kit/records'
import { apiGet } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import { saved, loaded } from '../../../shell/requests/service'

interface Offer {
  title: string
  warning?: View
  /** What stands at the right of an industry's name. */
  beside?: (industry: Industry) => string
  apply(code: string): Promise<Reply<{ count: number }>>
}

export async function offerIndustries({ title, warning, beside, apply }: Offer) {
  const offered = await loaded(apiGet('/ind/list'))
  if (!offered) return
  sheet(title, (box) => {
    const choose = ({ code }: Industry) => {
      box.close()
      return saved(apply(code), { done: ({ count }) => `已生成 ${count} 道工序`, failed: '套用失败' })
    }
    return [
      warning,
      rows(offered.list, (each) => row({ title: each.name, end: beside?.(each), open: () => choose(each) })),
      button('取消', box.close),
    ]
  })
}

/** The industry's word for an operation and its examples; none when they can't be loaded. */
export async function industryLabels() {
  const reply = await here(apiGet('/ind/my'))
  return { ...reply.data?.labels }
}
