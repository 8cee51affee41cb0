/*
 * Holds the recommended roles against the rights that the endpoints themselves declare, without
 * calling any of them. Each template becomes a holder of its permissions, and each path of its day
 * is looked up among the endpoints and put to `mayUse`.
 */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { holderOf, mayUse } from '../../api/rights'
import type { ServerRole } from '../../api/shell/session'
import type { AnyEndpoint } from '../base/endpoints'
import { endpoints } from '../subsystems'

/** A day's work of each recommended role, as its note promises it. */
const DAYS: Record<string, string[]> = {
  会议室管理员: ['/meet/room/save', '/home/device/save'],
  车间主任: [
    '/line/dispatch',
    '/route/save',
    '/prodreport/confirm',
    '/device/repair/assign',
    '/patrol/point/save',
  ],
  生产计划员: ['/line/dispatch', '/floor/dispatch/save', '/mrp/calc', '/mrp/from-so'],
  质检员: ['/qc/insp/submit', '/aiqc/save'],
  仓管员: [
    '/pur/receipt/create',
    '/pur/return/close',
    '/wms/doc/book',
    '/wms/move/send',
    '/wms/count/submit',
  ],
  采购员: ['/pur/order/save', '/pur/vendor/save', '/pur/po/save', '/pur/receipt/create', '/pur/pay/request'],
  设备管理员: ['/device/repair/assign', '/device/transfer', '/device/check'],
  财务总监: ['/expense/claim/decide', '/expense/request', '/fin/voucher', '/pur/pay/confirm'],
  会计: ['/fin/voucher', '/fin/opening/import', '/expense/claim/decide', '/sales/invoice/issue'],
  出纳: ['/sales/payment/save', '/ar/receive', '/pur/pay/confirm', '/fin/voucher'],
  人事专员: ['/hr/emp/save', '/att/group/save', '/hr/leave/decide', '/ann/publish'],
  巡检员: ['/patrol/task/answer', '/patrol/rectify/next'],
  店长: ['/store/orders/save', '/shop/order/update', '/store/stock/in'],
}

test('each recommended role may do the work that its note promises', () => {
  // Gathers the refusals as role and path instead of stopping at the first, so that a failure
  // names them all.
  const refused = ROLE_TEMPLATES.flatMap(({ n, p, leads, prices }) => {
    const role: ServerRole = leads ? 'manager' : 'staff'
    const holder = holderOf({ role, owner: false, see_price: prices === true, perms: p })
    // The endpoints are typed by their exact keys, but the paths here are plain strings.
    const rights = endpoints as unknown as Record<string, AnyEndpoint>
    // A template without an entry in `DAYS`, or a path without a POST endpoint, throws here, so a
    // new template needs its day too.
    return DAYS[n]!.filter((path) => !mayUse(holder, rights[`POST ${path}`]!.right)).map(
      (path) => `${n} ${path}`,
    )
  })
  expect(refused).toEqual([])
})
