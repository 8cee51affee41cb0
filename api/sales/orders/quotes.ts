declare module '../../lists' {
  interface Lists {
    quotes: Quote
  }
}

export interface Quote {
  no: string
  cus: string
  prod: string
  /** Only for who may see prices. */
  cost?: number
  /** The suggested price, and the one that was quoted. */
  sug: number
  real: number
  st: '待审批' | '已通过' | '已驳回' | '已撤回'
  by: string
}
