/** Requests for quotation. They stay on the device, and an award makes no order. */
import { round, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { keep } from '../../shell/storage/lists'

export interface Quote {
  /** An id of `VENDORS`. */
  vid: string
  price: number
  /** The least quantity that the supplier takes an order for. */
  moq: number
  lead: number
  term: string
  note: string
}

export interface QuoteRequest {
  id: string
  /** The stock's code of the material; requests from before had its name alone. */
  sku?: string
  mat: string
  spec: string
  qty: number
  unit: string
  /** The day on which it is needed, or empty. */
  need: string
  st: '询价中' | '已定标'
  /** The supplier that it was awarded to; empty while it is open. */
  win: string
  quotes: Quote[]
}

export const QUOTE_REQUESTS = keep<QuoteRequest>('ly_rfq_v1', { key: 'id', demo: demoRequests })

const prices = ({ quotes }: QuoteRequest) => quotes.map(({ price }) => price)
export const lowestQuote = (request: QuoteRequest) =>
  request.quotes.length ? Math.min(...prices(request)) : null
export const highestQuote = (request: QuoteRequest) =>
  request.quotes.length ? Math.max(...prices(request)) : null

/** What awards saved against the dearest quote, in per cent. A single quote is compared with nothing. */
export function averageSaving(requests: readonly QuoteRequest[]) {
  const savings = requests.flatMap((request) => {
    const won = request.quotes.length > 1 && request.quotes.find(({ vid }) => vid === request.win)
    return won ? (1 - won.price / highestQuote(request)!) * 100 : []
  })
  return round(sum(savings) / savings.length, 1).toFixed(1)
}

function demoRequests(): QuoteRequest[] {
  const quote = (vid: string, price: number, moq: number, lead: number, term: string, note = '') => {
    return { vid, price, moq, lead, term, note }
  }
  return [
    {
      id: 'RFQ-1001',
      sku: 'P-001',
      mat: '铜版纸 250g',
      spec: '787×1092',
      qty: 500,
      unit: '卷',
      need: dayText(8),
      st: '询价中',
      win: '',
      quotes: [
        quote('S-001', 52, 100, 3, '月结 30 天', '含运费'),
        quote('S-002', 55, 200, 5, '月结 45 天'),
        quote('S-004', 49, 300, 7, '现款', '需预付 30%'),
      ],
    },
    {
      id: 'RFQ-1002',
      sku: 'P-009',
      mat: '红色专用油墨',
      spec: '',
      qty: 40,
      unit: '桶',
      need: dayText(11),
      st: '已定标',
      win: 'S-003',
      quotes: [quote('S-003', 680, 10, 2, '货到付款', '红墨专用'), quote('S-005', 720, 20, 4, '现款')],
    },
  ]
}
