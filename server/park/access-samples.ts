/*
 * Makes request bodies for stock movements. Taking out and checking need an existing item, so
 * `rice` first books in 50 and then looks up its id by name, which both samples use.
 */
import type { AccessSamples, Call } from '../testing/access'

async function rice(call: Call) {
  const goods = { name: '大米', unit: '斤' }
  await call('POST /store/stock/in', { ...goods, qty: 50, price: 3, note: '', seen: { qty: 0 } })
  const { list } = (await call('GET /store/stock/list')).data
  return list.find((each: typeof goods) => each.name === goods.name).id as number
}

export const samples: AccessSamples = {
  adding: {
    'POST /store/stock/in': async () => ({ name: '面粉', unit: '斤', qty: 5, price: 2, note: '' }),
    'POST /store/stock/out': async (call) => ({ id: await rice(call), qty: 5, note: '' }),
    'POST /store/stock/check': async (call) => ({ id: await rice(call), qty: 37, note: '' }),
  },
}
