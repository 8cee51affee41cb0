/** The drivers and firms that carry the company's goods. They are plain master data. */
import { type Carrier, CarrierFields, type LogisticsApi } from '../../../api/warehouse/logistics'
import { holds } from '../../base/caller'
import type { Endpoints } from '../../base/endpoints'
import { list } from '../../base/lists'
import { checkedName } from '../../org/people'
import { deleting, saving } from '../../base/plain-lists'
import { demoCarriers } from './demo'

export const CARRIERS = list('carriers', {
  read: { module: 'wms' },
  // Only the form shows a driver's identity number.
  hidden: (caller) => (holds(caller, 'wms.edit') ? [] : ['driverId']),
  demo: demoCarriers,
})

const plain = {
  right: { module: 'wms', edit: true },
  what: '物流商',
  describe: ({ name }: Carrier) => name,
} as const

export const carriers: Endpoints<Pick<LogisticsApi, 'POST /logi/vendor/save' | 'POST /logi/vendor/del'>> = {
  'POST /logi/vendor/save': saving(CARRIERS, {
    ...plain,
    fields: CarrierFields,
    fresh: async (change) => ({ id: await CARRIERS.newKey(change, (count) => 1000 + count), rate: 4 }),
    check: ({ name }) => checkedName(name, '名称'),
  }),
  'POST /logi/vendor/del': deleting(CARRIERS, plain),
}
