/** What one unit of a material weighs. */
export interface Weight {
  /** The material's code, or its name where the stock knows none. */
  sku: string
  name: string
  kg: number
  desc: string
}

export function weightFor(weights: readonly Weight[], codeOrName: string): Pick<Weight, 'kg' | 'desc'> {
  const found =
    weights.find(({ sku }) => sku === codeOrName) ?? weights.find(({ name }) => name === codeOrName)
  return found ?? { kg: 0, desc: '未设规格' }
}
