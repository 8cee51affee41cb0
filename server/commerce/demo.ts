/** The demonstration company's web shop. */
import { DEMO_COMPANY } from '../../api/demo'
import type { Change } from '../base/database'
import { importRows } from './shop/catalogue'
import { addCoupon } from './shop/marketing'
import { putShop } from './shop/records'

export async function demoCommerce({ sql }: Change) {
  // The session is made here and names only the demonstration company, so the helpers below work
  // for that company whatever session the caller's change carries.
  const change = { sql, session: { company: DEMO_COMPANY } }
  // The shop comes first, because both calls below need the id it yields.
  const { id } = await putShop(change, {
    name: '岚峪演示小店',
    intro: '演示用的网店，下单不会发货',
    hours: '9:00-21:00',
    delivery_fee: 5,
    min_order: 30,
    delivery_range: '3公里内',
    theme: 'blue',
  })
  await importRows(change, id, [
    { name: '烫金对联', price: '18', orig_price: '25', stock: '200', cat: '年货', descr: '1.3 米，附横批' },
    { name: '福字年画', price: '6.5', cat: '年货' },
    { name: '新年台历', price: '13.5', stock: '80', cat: '文创' },
    { name: '布面笔记本', price: '28', cat: '文创', descr: 'A5，160 页' },
  ])
  // Threshold and amount put the name into numbers: 10 off from 50.
  await addCoupon(change, id, {
    name: '满50减10',
    ctype: 'full',
    threshold: 50,
    amount: 10,
    discount: 1,
    total: 100,
    end_date: null,
  })
}
