/** Who changes the books, which are all amounts. */
export const BOOKKEEPING = { module: 'fin', edit: true, prices: true } as const
