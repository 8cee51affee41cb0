/** Tells other subsystems of finished goods that come into a store. */
import type { Stored } from '../../../api/lists'
import type { Acting } from '../../base/lists'

type WorkOrder = Stored<'workOrders'>
type Receipt = NonNullable<WorkOrder['receipt']> & { batch_no?: string; quality: string }
type Listener = (change: Acting, workOrder: WorkOrder, receipt: Receipt) => Promise<unknown>

const listeners: Listener[] = []

/** `listener` hears of each receipt in its transaction. */
export function onReceived(listener: Listener) {
  listeners.push(listener)
}

export async function tellReceived(...received: Parameters<Listener>) {
  for (const listener of listeners) await listener(...received)
}
