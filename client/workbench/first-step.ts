/** Where the owner of a company begins that has no work yet: with the set-up, if they put it off, then with an order. */
import { RUNS_COMPANY } from '../../api/rights'
import { button, card, note, stack, type View } from '../kit/page'
import { may } from '../shell/session/user'
import { apiGet, settled } from '../shell/requests/rest'
import { to } from '../shell/routing/routing'
import { onReload } from '../shell/storage/lists'
import { DASHBOARD } from './dashboard'

let isSetUp: boolean | undefined
onReload(() => (isSetUp = undefined))

/** The figures begin with the company's people; further ones come with its first orders, goods and devices. */
const hasWork = () => DASHBOARD.figures.length > 1

export async function loadFirstStep() {
  if (isSetUp || hasWork() || !may(RUNS_COMPANY)) return
  const reply = await settled(apiGet('/cost/config'))
  if (reply.ok) isSetUp = reply.data.config.wizard_done
}

export function firstStep(): View {
  if (isSetUp === undefined || !DASHBOARD.figures.length || hasWork()) return undefined
  const [text, next] = isSetUp
    ? ['录入第一张订单，就能安排生产和发货。', button('＋ 新建销售订单', to('vChain', 'so'), 'main')]
    : [
        '先设好成本核算：选行业，核对主生产线和它的工序，约需两分钟。',
        button('开始设置', to('vInitWiz', true), 'main'),
      ]
  return card('从这里开始', stack(note(text), next))
}
