/** Purchases that were agreed to, until a buyer has ordered the goods. */
import { type ApprovalDocument, stateOf } from '../../api/approval/documents/record'
import { BUILT_IN, EMPTY } from '../../api/approval/templates'
import { groupBy } from '../../api/groups'
import { sum } from '../../api/money'
import { BUYERS, BUYING } from '../../api/purchasing/duties'
import { goodsText, type RequestedApi } from '../../api/purchasing/requested'
import { ByNumber } from '../../api/schemas'
import { dayText } from '../../api/times'
import { heard, type Hears } from '../base/hears'
import { onForm, onStatus } from '../approval/documents/door'
import { documentOf, type DocumentRow } from '../approval/documents/store'
import { TEMPLATES } from '../approval/forms/lists'
import { audit, type Endpoints, refuse } from '../base/endpoints'
import { type Acting, type InCompany, list } from '../base/lists'
import { firstOf, type Waiting } from '../base/subsystem'
import { notifyThoseWho, settleNoticesOf } from '../messaging/notices'
import { stockRows } from '../warehouse/stock/rows'

const REQUESTED = list('requestedPurchases', { key: 'no', read: { module: 'wms', prices: true } })

/** Whoever orders them reads on the document who wants them, by when and why. */
export const buyersActNext: Hears['actsNext'] = { template: 'purchase', right: BUYERS }

export const requestedPurchases: Waiting<'request'> = {
  type: 'request',
  icon: '🛒',
  name: '采购申请待下单',
  title: '已通过的采购申请，等你向供应商下单',
  sub: '有采购申请待下单',
  right: BUYERS,
  find: async (reading, most) =>
    firstOf(await REQUESTED.all(reading), most, ({ no, by, at, goods }) => {
      return { no, by, at, goods: goods.map(goodsText) }
    }),
}

export const requested: Endpoints<RequestedApi> = {
  'POST /pur/request/done': {
    right: BUYING,
    body: ByNumber,
    async run(change, body) {
      const { no } = (await REQUESTED.get(change, body.no)) ?? refuse('该采购申请已处理')
      await settle(change, no)
      await audit(change, '采购申请已处理', no)
    },
  },
}

/** The paper of what runs short follows its approval. */
export const replenishDocuments = onStatus('replenish', async (change, doc) => {
  await change.sql`
    update stock_docs set st = ${doc.st} where company = ${change.session.company} and sku = '—' and no = ${doc.no}`
  await handToBuyers(change, doc)
})

/** Anybody may ask for a purchase on the general form. */
export const purchaseDocuments = onForm('purchase', handToBuyers, { decided: false })

async function handToBuyers(change: Acting, { no, by, st, vals }: ApprovalDocument) {
  if (!stateOf(st).passed) return
  const goods = goodsIn(vals)
  await REQUESTED.put(change, { no, by, at: dayText(), goods })
  await notifyThoseWho(
    change,
    BUYERS,
    '🛒 采购申请已通过，请下单',
    [no, ...goods.map(goodsText)].join(' · '),
    '补货',
    no,
  )
}

/** The lines of the form, without their total. A company may have dropped the field. */
const goodsIn = ({ 采购明细: text = '' }: ApprovalDocument['vals']) =>
  text.split(/ ; | ｜ |\n/).filter((line) => line && line !== EMPTY && !line.startsWith('合计 '))

/**
 * Answers a function that tells whose name a line begins with. Where the company keeps both 玻璃瓶 and 玻璃瓶 500ml, a line
 * for the latter isn't for the former.
 */
async function goodsNames(reading: InCompany, others: readonly string[] = []) {
  const names = new Set([...(await stockRows(reading)).map(({ name }) => name), ...others])
  return (line: string) => {
    const words = line.split(' ')
    const beginnings = words.map((_, at) => words.slice(0, at).join(' '))
    return beginnings.findLast((beginning) => names.has(beginning))
  }
}

declare module '../base/hears' {
  interface Hears {
    /** Something was ordered from a supplier. */
    ordered(change: InCompany): Promise<unknown>
  }
}

/** Somebody has ordered these goods, by whichever book. */
export async function goodsOrdered(change: InCompany, ordered: readonly string[]) {
  for (const follow of heard('ordered')) await follow(change)
  const nameIn = await goodsNames(change, ordered)
  for (const request of await REQUESTED.all(change)) {
    const goods = request.goods.filter((line) => !ordered.includes(nameIn(line) ?? ''))
    if (goods.length === request.goods.length) continue
    if (goods.length) await REQUESTED.put(change, { ...request, goods })
    else await settle(change, request.no)
  }
}

async function settle(change: InCompany, no: string) {
  await REQUESTED.remove(change, no)
  await settleNoticesOf(change, '补货', no)
}

/**
 * Answers a function that tells how much of some goods was asked for and not ordered yet. What nobody has ordered for a month
 * won't come.
 */
export async function requestedGoods(reading: InCompany) {
  const type = (await TEMPLATES.get(reading, 'purchase'))?.name ?? BUILT_IN.purchase
  const rows = await reading.sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${reading.session.company} and d.due_at is not null and d.type = ${type}`
  const waiting = rows.map(documentOf).map(({ at, vals }) => ({ at, goods: goodsIn(vals) }))
  const lines = [...waiting, ...(await REQUESTED.all(reading))].flatMap(({ at, goods }) =>
    at >= dayText(-31) ? goods : [],
  )
  const nameIn = await goodsNames(reading)
  const byName = groupBy(lines, nameIn)
  return (name: string) => sum(byName.get(name) ?? [], (line) => quantityIn(line, name))
}

/**
 * How much a line asks for: "木板 70 张", or on the general form "木板 2米 70 20 ¥1400", of which only the goods and their
 * quantity have to be filled in.
 */
function quantityIn(line: string, name: string) {
  const text = line.slice(name.length + 1).replaceAll(',', '')
  const [, qty = 0] = /(?<![\d.])([\d.]+) ?[^\d\s¥]* [\d.]* ¥/.exec(text) ?? /^([\d.]+)/.exec(text) ?? []
  return Number(qty) || 0
}
