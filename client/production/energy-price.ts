import { ENERGY_PRICE } from '../../api/production/energy'

/**
 * Keeps an energy's usual price in its field: whenever another energy is chosen, `set` gets that one's price, unless the
 * user has typed a price of their own.
 */
export function usualPrices(chosen = '') {
  return (energy = '', price: number | undefined, set: (price?: number) => void) => {
    if (energy === chosen) return
    const isUsual = price === undefined || price === ENERGY_PRICE[chosen]
    chosen = energy
    if (isUsual) set(ENERGY_PRICE[energy])
  }
}
