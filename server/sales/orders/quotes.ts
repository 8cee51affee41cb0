import { list } from '../../base/lists'

export const QUOTES = list('quotes', {
  key: 'no',
  read: { module: 'erp' },
  hidden: ({ seesPrices }) => (seesPrices ? [] : ['cost']),
})
