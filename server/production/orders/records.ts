/** The work orders, as every part of production reads them. */
import { DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import type { Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { dayText } from '../../../api/times'
import { type InCompany, list } from '../../base/lists'

export const WORKORDERS = list('workOrders', {
  key: 'no',
  read: { module: 'mes' },
  hidden: (caller) => (caller.seesPrices ? [] : ['price', 'rates']),
  of: ({ st }) => st,
  at: ({ at }) => at,
  demo: demoWorkOrders,
})

/** The work orders that are not finished, newest first. */
export async function unfinishedWorkOrders(reading: InCompany): Promise<WorkOrder[]> {
  const waiting = await WORKORDERS.all(reading, { of: '待开工' })
  const running = await WORKORDERS.all(reading, { of: '生产中' })
  return [...running, ...waiting].toSorted((a, b) => a.at.localeCompare(b.at)).toReversed()
}

function demoWorkOrders(): WorkOrder[] {
  const worker = DEMO_PEOPLE[2]!
  const printing = { name: '印刷', machine: '#01 胶印', owner: DEMO_STAFF.printer }
  const packing = { name: '包装', machine: '—', owner: worker.name, ownerId: worker.id }
  const planned = (
    qty: number,
    ops: (Pick<Operation, 'name' | 'machine' | 'owner'> & Partial<Operation>)[],
  ) => ops.map((op, at): Operation => ({ id: at + 1, seq: at + 1, qty, done: 0, st: '待开始', ...op }))
  return [
    {
      no: 'WO-2202',
      order: 'SO-1102',
      cus: DEMO_CUSTOMERS[1],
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
        { ...printing, done: 80_000, st: '已完成' },
        { name: '烫金', machine: '#03 烫金', owner: DEMO_STAFF.workshopTwo, done: 32_000, st: '进行中' },
        packing,
      ]),
    },
    {
      no: 'WO-2201',
      order: 'SO-1101',
      cus: DEMO_CUSTOMERS[0],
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
