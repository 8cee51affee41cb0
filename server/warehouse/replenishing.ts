/** Asks for what runs short to be bought, and tells the buyers of each purchase that was agreed to. */
import { awaited, stateOf } from '../../api/approval/documents/record'
import { BUILT_IN } from '../../api/approval/templates'
import { round, sum } from '../../api/money'
import { BUYERS } from '../../api/purchasing/duties'
import { dayText, monthBefore, thisMonth } from '../../api/times'
import { isLow, needOf } from '../../api/warehouse/rules'
import type { DocumentsApi } from '../../api/warehouse/stock'
import { piecesIn } from '../../api/warehouse/units'
import { fileDocument, onForm, onStatus } from '../approval/documents/door'
import { documentOf, type DocumentRow } from '../approval/documents/store'
import { TEMPLATES } from '../approval/forms/lists'
import { audit } from '../base/audit'
import { type Endpoints, refuse } from '../base/endpoints'
import type { Acting, InCompany } from '../base/lists'
import { notify, notifyThoseWho } from '../messaging/notices'
import { goodsToCome, orderedLines } from '../purchasing/coming'
import { addDocument, documentNumber } from './document-log'
import { lowLevels } from './levels'

type Own = 'GET /wms/doc/replenish' | 'POST /wms/doc/replenish'

export const replenishing: Endpoints<Pick<DocumentsApi, Own>> = {
  'GET /wms/doc/replenish': { right: { module: 'wms' }, run: unasked },

  'POST /wms/doc/replenish': {
    right: { module: 'wms', edit: true },
    async run(change) {
      const missing = await unasked(change)
      if (!missing.length)
        refuse((await lowLevels(change)).length ? '缺的物料都已申请或订货，还没有到' : '无补货需求')
      const no = await documentNumber(change, 'PR', 1100)
      const qty = sum(missing, ({ need, unit }) => need * piecesIn(unit))
      const summary = { mat: `${missing.length} 项物料`, sku: '—', qty, unit: '', loc: '—' }
      await addDocument(change, { no, kind: '采购申请', ...summary, rel: '安全库存补货', st: '待审批' })
      await audit(change, '生成采购申请', `${no} ${missing.length} 项`)
      const wanted = missing.map(({ name, need, unit }) => `${name} ${need} ${unit}`).join(' ; ')
      const doc = await fileDocument(change, {
        source: 'replenish',
        no,
        template: 'purchase',
        type: BUILT_IN.purchase,
        vals: { 采购明细: wanted, 采购事由: '安全库存补货' },
      })
      await notify(
        change,
        awaited(doc).map(({ id }) => id),
        '🛒 采购申请待审批',
        `${no} · ${missing.length} 项物料低于安全库存`,
        '审批',
        no,
      )
      return { no, items: missing.length }
    },
  },
}

/** What is below its safety line and will stay there with all that was ordered or asked for already. */
async function unasked(reading: InCompany) {
  const low = await lowLevels(reading)
  if (!low.length) return []
  const [coming, requested] = [await goodsToCome(reading), await requestedGoods(reading)]
  return low.flatMap((level) => {
    const { sku, name, unit, qty } = level
    const then = { ...level, qty: round(qty + (coming.get(sku)?.qty ?? 0) + requested(level), 6) }
    return isLow(then) ? [{ sku, name, unit, need: needOf(then) }] : []
  })
}

/**
 * Answers a function that tells how much of some goods open requests ask for. One that was agreed to is open until somebody
 * orders the goods, but for no longer than a month.
 */
async function requestedGoods(reading: InCompany) {
  const { sql, session } = reading
  const type = (await TEMPLATES.get(reading, 'purchase'))?.name ?? BUILT_IN.purchase
  const rows = await sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${session.company} and d.type = ${type} order by d.id desc limit 200`
  const requests = rows
    .map(documentOf)
    .filter(({ st, at }) => (stateOf(st).waits || stateOf(st).passed) && at >= dayText(-31))
    .map(({ endedAt, vals }) => ({ until: endedAt?.slice(0, 10), list: vals['采购明细'] ?? '' }))
  const month = thisMonth()
  const orders = requests.length
    ? [...(await orderedLines(reading, month)), ...(await orderedLines(reading, monthBefore(month)))]
    : []
  return ({ sku, name }: { sku: string; name: string }) => {
    const isOrdered = (since?: string) =>
      since && orders.some((each) => (each.sku ? each.sku === sku : each.mat === name) && each.at >= since)
    return sum(requests, ({ until, list }) => (isOrdered(until) ? 0 : askedIn(list, name)))
  }
}

/** How much a request asks for: "木板 70 张", or on the general form "木板 2米 70 20 ¥1400" with the price and the amount. */
function askedIn(list: string, name: string) {
  const own = list.split(/ ; | ｜ |\n/).filter((line) => line.startsWith(`${name} `))
  return sum(own, (line) => {
    const text = line.slice(name.length + 1).replaceAll(',', '')
    const [, qty = 0] = /(?<![\d.])([\d.]+) [\d.]+ ¥/.exec(text) ?? /^([\d.]+)/.exec(text) ?? []
    return Number(qty) || 0
  })
}

/** The paper follows its approval. */
onStatus('replenish', async (change, doc) => {
  await change.sql`update stock_docs set st = ${doc.st} where company = ${change.session.company} and no = ${doc.no}`
  await tellBuyers(change, doc)
})

/** Anybody may ask for a purchase on the general form. */
onForm('purchase', tellBuyers, { decided: false })

type Request = Parameters<Parameters<typeof onStatus>[1]>[1]

/** Once it is passed, whoever buys can order. */
async function tellBuyers(change: Acting, { no, st, vals }: Request) {
  if (stateOf(st).passed)
    await notifyThoseWho(change, BUYERS, '🛒 采购申请已通过，请下单', `${no} · ${vals['采购明细']}`, '采购')
}
