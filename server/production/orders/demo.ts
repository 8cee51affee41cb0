/** The demonstration company's work orders, and what was picked for them. */
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import type { MaterialPick, Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { dayText } from '../../../api/times'
import { demoOrders } from '../../sales/orders/orders'
import { demoMaterials } from '../../warehouse/demo'

/**
 * Dates count from today through `dayText`, so the rows keep their distance to the present
 * whenever they are read. The running order's `done` of 32,000 matches its foil stamping
 * operation. Change the two together.
 */
export function demoWorkOrders(): WorkOrder[] {
  // The two sales orders are taken by position. Another order of rows in `demoOrders` would give
  // these products to other customers.
  const [lucky, couplets] = demoOrders() as [SalesOrder, SalesOrder]
  const worker = DEMO_PEOPLE[2]!
  const printing = { name: '印刷', machine: '#01 胶印', owner: DEMO_STAFF.printer }
  // This is the one operation here with an `ownerId`, so it points to a user. The other owners are
  // names alone.
  const packing = { name: '包装', machine: '—', owner: worker.name, ownerId: worker.id }
  // `op` is spread last, so what a row states wins over the defaults: printing keeps its own
  // 80,000 done, while packing starts at 0. Ids run from 1 within each work order and stay below
  // the first id given to real operations.
  const planned = (
    qty: number,
    ops: (Pick<Operation, 'name' | 'machine' | 'owner'> & Partial<Operation>)[],
  ) => ops.map((op, at): Operation => ({ id: at + 1, seq: at + 1, qty, done: 0, st: '待开始', ...op }))
  return [
    {
      no: 'WO-2202',
      order: lucky.id,
      cus: lucky.cus,
      prod: '烫金福字 35cm',
      rt: 'RT-FZ35',
      qty: 80_000,
      done: 32_000,
      unit: '张',
      machine: '#03 烫金',
      team: '烫金班',
      plan: dayText(-3),
      due: dayText(6),
      st: '生产中',
      matDone: true,
      inDone: false,
      at: `${dayText(-4)} 09:00:00`,
      ops: planned(80_000, [
        { ...printing, done: 80_000, st: '已完成', stdH: 10, actH: 12 },
        {
          name: '烫金',
          machine: '#03 烫金',
          owner: DEMO_STAFF.workshopTwo,
          done: 32_000,
          st: '进行中',
          stdH: 16,
        },
        packing,
      ]),
    },
    {
      no: 'WO-2201',
      order: couplets.id,
      cus: couplets.cus,
      prod: '大红春联 28cm',
      rt: 'RT-CL28',
      qty: 50_000,
      done: 0,
      unit: '副',
      machine: '#01 胶印',
      team: '印刷一班',
      plan: dayText(),
      due: dayText(9),
      st: '待开工',
      matDone: false,
      inDone: false,
      at: `${dayText(-3)} 09:00:00`,
      ops: planned(50_000, [
        printing,
        { name: '模切', machine: '#04 模切', owner: DEMO_STAFF.workshopOne },
        packing,
      ]),
    },
  ]
}

export function demoPicks(): MaterialPick[] {
  // Name and unit come from the demonstration's materials, so a pick can't disagree with the
  // stock. A code that isn't listed there throws here.
  const item = (code: string, qty: number) => {
    const { sku, name, unit } = demoMaterials().find((each) => each.sku === code)!
    return { sku, name, qty, unit, from: '原料仓' }
  }
  const picked = { by: DEMO_PEOPLE[1]!.name, st: '已领料' } as const
  // The picks agree with `matDone` above: WO-2202 has its four materials, WO-2201 just one so far.
  return [
    {
      ...picked,
      no: 'PL-1101',
      wo: 'WO-2201',
      items: [item('P-003', 12)],
      at: `${dayText(-3)} 10:20:00`,
    },
    {
      ...picked,
      no: 'PL-1102',
      wo: 'WO-2202',
      items: [item('P-002', 160), item('P-009', 4), item('P-012', 6), item('P-015', 8)],
      at: `${dayText(-3)} 14:05:00`,
    },
  ]
}
