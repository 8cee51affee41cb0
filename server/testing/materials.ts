/** A material's master data, of which a test names only what matters to it. */
export const MATERIAL = {
  cat: '其他',
  unit: '个',
  spec: '',
  vendor: '',
  price: 10,
  min: 0,
  shelf: 0,
  std: '',
  use: '',
  loc: '',
}
