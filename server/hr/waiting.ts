import { type Status, stateOf } from '../../api/approval/documents/record'
import type { List } from '../base/lists'
import { renewRows, type Upgrade } from '../base/upgrades'
import { FIX_CARDS } from './punch-requests'
import { LEAVES, OVERTIME, TRANSFERS } from './request-records'

/** Requests that wait once stood among the decided ones. Storing one again puts it where it belongs. */
export const requestsThatWait: Upgrade = async (change) => {
  const renew = <Row extends { st: Status }>(requests: List<Row>) =>
    renewRows(change, requests, (row) => (stateOf(row.st).waits ? row : undefined))
  await renew(LEAVES)
  await renew(OVERTIME)
  await renew(TRANSFERS)
  await renew(FIX_CARDS)
}
