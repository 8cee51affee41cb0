/** The drivers and firms that carry the company's goods. They are plain master data. */
import { type Carrier, CarrierFields, type LogisticsApi } from '../../../api/warehouse/logistics'
import { dayText, isDay } from '../../../api/times'
import { SEES_TRANSPORT, TRANSPORTING } from '../../../api/warehouse/duties'
import type { Reminder } from '../../../api/workbench/workbench'
import { mayUse } from '../../base/caller'
import type { Endpoints } from '../../base/endpoints'
import { list } from '../../base/lists'
import { checkedName } from '../../org/people'
import { deleting, saving } from '../../base/plain-lists'
import type { Teller } from '../../base/subsystem'
import { KEEPING } from '../masters/warehouses'
import { demoCarriers } from './demo'

export const CARRIERS = list('carriers', {
  read: SEES_TRANSPORT,
  // Only the form shows a driver's identity number.
  seesAll: (caller) => mayUse(caller, TRANSPORTING),
  othersSee:
    'id rate name type coop tel route plate loadT carLen cars driver licType licExp price pay contract insur contractNo contractExp note',
  demo: demoCarriers,
})

const plain = {
  right: TRANSPORTING,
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

/** A driver whose licence has run out isn't sent off, so whoever keeps the carriers asks for the new one in time. */
export const endingPapers: Teller<Reminder> = {
  right: KEEPING,
  async tell(reading) {
    const ends = (day: string) => isDay(day) && day <= dayText(30)
    const ending = (await CARRIERS.all(reading)).flatMap(({ name, licExp, contractExp }) => [
      ...(ends(licExp) ? [`${name} 驾驶证（${licExp}）`] : []),
      ...(ends(contractExp) ? [`${name} 合同（${contractExp}）`] : []),
    ])
    if (!ending.length) return undefined
    const title = `${ending.length} 份物流商证件、合同 30 天内到期或已过期`
    return { icon: '🚛', title, lines: ending.slice(0, 3), view: 'vLogiHome' }
  },
}
