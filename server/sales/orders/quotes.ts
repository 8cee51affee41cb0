/** The quote calculator. A submitted quote gets an approval document of its number, which any administrator decides. */
import { QUOTE_DECIDING } from '../../../api/sales/orders/duties'
import { stateOf } from '../../../api/approval/documents/record'
import { round, roundedYuan } from '../../../api/money'
import { priceOf, PROCESSES, type QuoteParams } from '../../../api/sales/orders/quote-rules'
import { NewQuote, PrintJob, type Quote, type QuotesApi } from '../../../api/sales/orders/quotes'
import { fileDocument, onStatus } from '../../approval/documents/door'
import { type Endpoints, audit } from '../../base/endpoints'
import { type Acting, list } from '../../base/lists'
import { membersWho } from '../../org/people'
import { demoQuotes } from './demo'
import { ERP, ERP_EDIT } from './records'

/**
 * Keyed by the quote's number, which is also its approval document's number; that is how a
 * decision finds its way back.
 */
export const QUOTES = list('quotes', {
  key: 'no',
  read: ERP,
  // Who lacks the price right gets the fields named in `othersSee`, and `cost` isn't among them. A
  // new field that tells the cost must stay out of that list too.
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee: 'no cus prod sug real st by byId',
  open: ({ st }) => stateOf(st).waits === true,
  demo: demoQuotes,
})

/**
 * Calculating and saving both use these, so a saved suggestion equals the one calculated for the
 * same job.
 */
const PARAMS: QuoteParams = {
  lossRate: 0.08,
  printUnit: 0.12,
  proc: { jin: 0.15, mo: 0.05, fu: 0.08, zhe: 0.02 },
  procName: PROCESSES,
  margin: 1.35,
}

export const quotes: Endpoints<QuotesApi> = {
  'GET /quote/params': { right: 'member', run: async () => PARAMS },

  'POST /quote/calc': {
    right: 'member',
    body: PrintJob,
    async steps({ session }, body) {
      const price = priceOf(body, PARAMS)
      return session.seesPrices ? price : { quote: price.quote }
    },
  },

  'POST /quote/save': {
    right: ERP_EDIT,
    body: NewQuote,
    // Cost and suggestion are reckoned again from the job, and only the real price is taken from
    // the request. It is rounded to whole yuan: 1234.6 is saved as 1235.
    async run(change, body) {
      const { total: cost, quote: sug } = priceOf(body.job, PARAMS)
      const real = round(body.real, 0)
      const no = await QUOTES.newKey(change, (count) => `Q-${1000 + count}`)
      await submitQuote(change, { no, cus: '新报价客户', prod: '按算料参数', cost, sug, real })
      await audit(change, '提交报价', `${no} ${roundedYuan(real)}`)
      return { no, real }
    },
  },
}

/**
 * Stores the quote before filing its document, so that the document's status has a quote to land
 * on.
 */
export async function submitQuote(change: Acting, quote: Omit<Quote, 'st' | 'by' | 'byId'>) {
  const { name: by, user: byId } = change.session
  return fileQuote(change, await QUOTES.put(change, { ...quote, st: '待审批', by, byId }))
}

export async function fileQuote(change: Acting, { no, cus, prod, real }: Quote, at?: string) {
  // The applicant reads the document too, so the cost stays in the quote, where the price right guards it.
  const vals = { 关联客户: cus, 产品: prod, 实际报价: String(real) }
  // The deciders are looked up at filing, and only their ids and names go into the document.
  const deciders = (await membersWho(change, QUOTE_DECIDING)).map(({ id, name }) => ({ id, name }))
  return fileDocument(change, { source: 'quote', no, template: 'quote', type: '报价', vals, deciders }, at)
}

/**
 * Copies the document's status onto the quote and keeps its other fields. A document without a
 * quote is passed over.
 */
export const quoteDocuments = onStatus('quote', async (change, { no, st }) => {
  const quote = await QUOTES.get(change, no)
  if (quote) await QUOTES.put(change, { ...quote, st: st as Quote['st'] })
})
