import type { InvoiceDraft } from '../../api/finance/ledger/invoices'
import type { NewVendor } from '../../api/purchasing/vendors'
import type { Material } from '../../api/warehouse/materials'
import { soundsBad } from '../../api/warehouse/rules'
import type { NewWarehouse } from '../../api/warehouse/stock'

const PLAIN = {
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
} satisfies Omit<Material, 'sku' | 'name'>

/** A whole material, of which a test names only what matters to it. */
export const material = <Named extends Partial<Material> & { name: string }>(named: Named) => ({
  ...PLAIN,
  ...named,
})

/** A new supplier, as its form sends it. */
export const newSupplier = (named: Partial<NewVendor> & { name: string }): NewVendor => ({
  cat: '',
  contact: '',
  phone: '',
  addr: '',
  term: '',
  mats: [],
  ...named,
})

/** A new invoice that a firm has sent, as its form sends it. */
export const newInvoice = <Named extends Partial<InvoiceDraft> & Pick<InvoiceDraft, 'seller' | 'number'>>(
  named: Named,
) => ({
  id: 0,
  itype: 'special',
  code: '',
  idate: '',
  seller_taxno: '',
  check_code: '',
  category: '',
  applicant: '',
  tax: 0,
  total: '',
  ...named,
})

/** A new warehouse, as its form sends it. */
export const newStore = (name: string, type = ''): NewWarehouse => ({
  name,
  type,
  mgr: '',
  loc: '',
  area: 0,
  stack: '',
  stacks: 0,
  cap: 0,
  bad: soundsBad(name),
})
