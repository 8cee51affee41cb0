/** What one of a material cost with each month's deliveries, tax included and in the unit of its stock. The oldest is first. */
export interface PaidPrices {
  sku: string
  name: string
  unit: string
  months: { month: string; price: number }[]
}

export interface PaidPricesApi {
  /** Of the materials that were bought in several of the last six months, those on which most was spent. */
  'GET /pur/paid-prices': { data: PaidPrices[] }
}
