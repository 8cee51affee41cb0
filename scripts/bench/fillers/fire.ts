/** 1,000 fire devices under six rules. */
import { RULE_TYPES } from '../../../api/park/fire/labels'
import type { Acting } from '../../../server/base/lists'
import { putRule } from '../../../server/park/fire/rules'

/**
 * Puts one rule for each type and then lets the devices take the types in turn, so that each
 * device has a rule for its type.
 */
export const DEVICES = 1000

export async function fillFireDevices({ sql, session: { company } }: Acting) {
  for (const [id, dev_type] of RULE_TYPES.entries())
    await putRule(sql, company, {
      id,
      name: '超限',
      dev_type,
      op: 'gt',
      threshold: 50,
      level: 'warn',
      enabled: 1,
    })
  for (let id = 0; id < DEVICES; id++) {
    // After the last type the remainder starts again at the first, which keeps the groups equal to
    // within one device.
    await sql`insert into fire_devices (company, id, name, type, code, location, gateway, protocol, unit, ctrl)
        values (${company}, ${id}, ${`设备 ${id}`}, ${RULE_TYPES[id % RULE_TYPES.length]!}, ${`F${id}`}, '车间', '', 'http', '%', 0)`
  }
}
