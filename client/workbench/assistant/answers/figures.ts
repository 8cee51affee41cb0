/** Asks the back end, which knows what the user may see, and writes its answer into the conversation. */
import { yuan } from '../../../../api/money'
import type { Reply as Answer } from '../../../../api/contract'
import { allWaiting } from '../../../../api/finance/expenses/rules'
import { SEES_ALL_PARTIES } from '../../../../api/sales/customers/duties'
import { isLow } from '../../../../api/warehouse/rules'
import type { Ranking } from '../../../../api/workbench/assistant'
import { syncEmployees } from '../../../org/people/employees'
import { whyNot, state } from '../../../shell/session/user'
import { apiGet, settled } from '../../../shell/requests/rest'
import { together } from '../../../shell/requests/service'
import { goodsAsked } from '../understanding/commands'
import { type Choice, tell, wayTo } from '../conversation'
import { dayFiguresText, leftText, rankingText, stockText } from './figure-texts'
import type { Lookup, Reply, Topic } from '../understanding/replies'

export async function tellDay(topic: Topic) {
  if (topic === 'att' || topic === 'all') await enrolNewcomers()
  await answer(apiGet('/ai/dash'), (figures) => dayFiguresText(topic, figures))
}

/** Whoever has just joined gets a record before heads are counted, as on the personnel screens. */
const enrolNewcomers = () => (state.role === 'staff' ? undefined : syncEmployees())

export const tellRanking = (type: Ranking) =>
  answer(apiGet(`/ai/agg?type=${type}`), ({ list }) => rankingText(type, list), undefined, '网络错误')

/** Tells what is left of the goods that the sentence names. Without any, it tells of the whole stock. */
export async function tellStock(text: string) {
  const goods = await settled(apiGet('/ai/goods'))
  const asked = goods.ok ? goodsAsked(text, goods.data) : []
  if (asked.length) return tell(leftText(asked.slice(0, 8)))
  const reply = await settled(apiGet('/stock/summary'))
  if (reply.ok) tell(stockText(reply.data))
  else tell(reply.offline ? '网络错误，查不到库存' : `库存查询失败：${reply.msg || '未知错误'}`)
}

export const LOOKUPS: Record<Lookup, () => Promise<void>> = {
  lowStock: () =>
    answer(
      apiGet('/stock/scarce'),
      (scarce) => {
        const low = scarce.filter(isLow)
        const first = low.slice(0, 5).map(({ name, qty, min }) => `${name}（${qty}/${min}）`)
        return `当前有 ${low.length} 项低于安全库存${low.length ? `：${first.join('、')}` : ''}。要打开库存看看吗？`
      },
      ['打开库存', ['vStock']],
    ),

  async prodOrders() {
    const { PLANNED_ORDERS } = await import('../../../production/orders/schedule/records')
    tell(`今日产量数据在 MES 生产看板里，本机排程共 ${PLANNED_ORDERS.length} 张生产单。需要我打开吗？`, [
      wayTo('打开 MES 生产', ['vMes']),
    ])
  },

  // Counted as in the expense-control hub. The user's own documents, of any kind, are those of the to-do board.
  claims: () =>
    answer(
      together(apiGet('/expense/claims?most=1'), apiGet('/todo/board?brief=1')),
      ([claims, { groups }]) => {
        const { count, amt } = allWaiting(claims)
        const documents = groups.find(({ type }) => type === 'appr')?.count
        const toApprove = documents ? `审批中心有 ${documents} 张单据待你审批。` : ''
        return [
          `当前有 ${count} 笔报销待审批，合计 ${yuan(amt)}。${toApprove}`,
          documents ? wayTo('打开审批中心', ['vApprovalCenter']) : undefined,
          count ? wayTo('打开费控中心', ['vCost'], !documents) : undefined,
        ]
      },
    ),

  async headCount() {
    await enrolNewcomers()
    await answer(apiGet('/ai/counts'), ({ employees }) => `公司现有 ${employees} 名员工。`)
  },

  contractsDue: () =>
    answer(
      apiGet('/ai/counts'),
      ({ contractsDue }) =>
        contractsDue === undefined
          ? whyNot(SEES_ALL_PARTIES)
          : `30 天内到期合同 ${contractsDue} 份，要打开合同管理看详情吗？`,
      ['打开合同管理', ['vContractsHub']],
    ),
}

async function answer<Data>(
  request: Promise<Answer<Data>>,
  /** The text, also with the ways to what it names. */
  text: (data: Data) => string | [said: string, ...ways: (Choice | undefined)[]],
  /** The button under a text that asks whether to open a screen. */
  offers?: Reply['offers'],
  offline = '网络错误，查不到数据',
) {
  const reply = await settled(request)
  if (reply.ok) {
    const spoken = text(reply.data)
    const [said, ...ways] = typeof spoken === 'string' ? [spoken] : spoken
    if (offers && said.endsWith('？')) ways.push(wayTo(...offers))
    tell(
      said,
      ways.filter((way) => way !== undefined),
    )
  } else tell(reply.offline ? offline : reply.msg || '查不到数据')
}
