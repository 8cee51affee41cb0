/*
 * Gives sample calls for endpoints that add or edit, with helpers that first enter the record to
 * be edited and look up its id.
 */
import type { AccessSamples, Call } from '../testing/access'

const newShop = async (call: Call) =>
  (await call('POST /shop/site/create', { name: '店', theme: 'blue' })).data

const newProduct = async (call: Call) => {
  await newShop(call)
  await call('POST /shop/product/save', { name: '鸡爪', price: 1 })
  // The id is read from the list, so no other product may come before the one just saved.
  return (await call('GET /shop/products')).data.products[0]
}

export const samples: AccessSamples = {
  adding: { 'POST /oem/bill': false, 'POST /shop/order/return': false, 'POST /store/orders/return': false },
  edits: {
    'POST /shop/save': async (call) => ({ id: (await newShop(call)).id, fields: ['name', 'intro'] }),
    'POST /shop/product/save': async (call) => ({ id: (await newProduct(call)).id }),
    // The stored secret is never sent back, so it can't be compared.
    'POST /shop/platform/save': async () => ({ platform: 'jd', fields: ['app_key', 'note'] }),
    // Strangers make them on the public page.
    'POST /portal/orders/update': false,
    'POST /oem/orders/update': async (call) => {
      const order = { customer: '鸿运', material: '', in_qty: 9, price: 1, in_date: null, due_date: null }
      await call('POST /oem/orders', order)
      // The order just entered is taken to be the first of the list.
      return { id: (await call('GET /oem/orders')).data[0].id }
    },
  },
}
