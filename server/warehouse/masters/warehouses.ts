/** The warehouses and their keepers. */
import { GOODS_STORE, LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { mayAll, type Right } from '../../../api/rights'
import { NewWarehouse, type Warehouse, type WarehousesApi, WarehouseUse } from '../../../api/warehouse/stock'
import { declared } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import { padded } from '../../base/numbers'
import { dependOnPeople } from '../../org/duties'
import { checkedName, type Holders, holdersIn, memberByName, type Person, seeingTo } from '../../org/people'
import { demoWarehouses } from '../demo'

/**
 * Stores the warehouses, adds new ones, switches their use and works out who answers for each. A
 * warehouse holds its keeper twice, as the name `mgr` for display and as the user id `mgrId`, by
 * which keepers are looked up. `keepersAmong` chooses whom to tell, and `storeDuty` offers the
 * kept warehouses to the shared handling of duties, which hands them on through `keep`.
 */
export const WAREHOUSES = list('warehouses', {
  read: 'member',
  // These ids are shared constants, not new keys, because other code books to them by name, as the
  // opening stock of a new material goes to `RAW_STORE`.
  initial: ({ id: mgrId, name: mgr }) => {
    const plain = { mgr, mgrId, cap: 0, loc: '', area: 0, bad: false }
    return [
      { ...plain, id: RAW_STORE, name: '原料仓', type: '原料', stack: '堆位 A1-A24', stacks: 24 },
      { ...plain, id: GOODS_STORE, name: '成品仓', type: '成品', stack: '堆位 C1-C18', stacks: 18 },
      { ...plain, id: LINE_STORE, name: '线边仓', type: '车间', stack: '堆位 L1-L6', stacks: 6 },
    ]
  },
  demo: demoWarehouses,
})

/** Who sees to the stores. */
export const KEEPING = { module: 'wms', edit: true } as const

export const warehouses: Endpoints<WarehousesApi> = {
  'POST /wms/warehouse/save': {
    right: KEEPING,
    body: NewWarehouse,
    async run(change, sent) {
      const body = declared(NewWarehouse, sent)
      // The keeper is typed as text. If no member has that name, `mgrId` stays undefined and
      // `keepersAmong` turns to those who see to the stores.
      const warehouse = await WAREHOUSES.put(change, {
        ...body,
        name: checkedName(body.name, '仓库名称'),
        id: await WAREHOUSES.newKey(change, (count) => `WH-${padded(count, 2)}`),
        type: body.type.trim(),
        mgr: body.mgr.trim() || '—',
        mgrId: (await memberByName(change, body.mgr))?.id,
        loc: body.loc.trim(),
        stack: body.stack.trim() || '—',
      })
      await audit(change, '新增仓库', warehouse.name)
      return warehouse
    },
  },

  'POST /wms/warehouse/use': {
    right: KEEPING,
    body: WarehouseUse,
    async run(change, { id, bad }) {
      // `warehouseOf` refuses an unknown id first, so `put` can't create a warehouse that has
      // nothing but an id and a use.
      const warehouse = await WAREHOUSES.put(change, { ...(await warehouseOf(change, id)), bad })
      await audit(change, '更改仓库用途', `${warehouse.name} ${bad ? '放不能用的货' : '放可用的货'}`)
    },
  },
}

export async function warehouseOf(change: InCompany, id: string) {
  return (await WAREHOUSES.get(change, id)) ?? refuse('仓库不存在')
}

/** Tells a warehouse's name by its id. */
export async function warehouseNames(reading: InCompany) {
  // Reads the names once, so the function returned can be called for many rows without another
  // query. An id without a warehouse is shown as it is.
  const names = new Map((await WAREHOUSES.all(reading)).map(({ id, name }) => [id, name]))
  return (id: string) => names.get(id) ?? id
}

/**
 * Who hears about a warehouse, by user id: its keeper, or whoever sees to the stores. The owner came with the first
 * warehouses as their keeper, which nobody meant. Where something is to be `done`, the keeper must be allowed to do it.
 */
export const keepersOf = async (within: InCompany, warehouse: Warehouse, done?: Right) =>
  keepersAmong(await holdersIn(within), warehouse, done)

export function keepersAmong(members: readonly Holders[], { mgrId = 0 }: Warehouse, done?: Right) {
  const keeper = members.find(({ ids, owner }) => !owner && ids.includes(mgrId))
  // With `done`, both the keeper and those who stand in need that right. Without it, the keeper
  // only has to have the `wms` module, while the others must be allowed to edit in it.
  return keeper && mayAll(keeper, done ?? { module: 'wms' }) ? [mgrId] : seeingTo(members, done ?? KEEPING)
}

/**
 * Testing `mgrId` first keeps a warehouse with keeper 0 from being found for the default user 0.
 */
const keptBy = async (reading: InCompany, user = 0) =>
  (await WAREHOUSES.all(reading)).filter(({ mgrId }) => mgrId && mgrId === user)

/**
 * Name and id change together, or the keeper shown would differ from the one who is told.
 */
const keep = (change: InCompany, warehouse: Warehouse, { id, name }: Person) =>
  WAREHOUSES.put(change, { ...warehouse, mgr: name, mgrId: id })

export const storeDuty = dependOnPeople('仓库', {
  find: (reading, { userId }) => keptBy(reading, userId),
  name: ({ name }) => name,
  right: KEEPING,
  tells: { kind: 'info' },
  pass: keep,
  async passOwned(change, next, former) {
    // The former keeper's warehouses are read once, before the first of them changes hands.
    for (const warehouse of await keptBy(change, former.id)) await keep(change, warehouse, next)
  },
})
