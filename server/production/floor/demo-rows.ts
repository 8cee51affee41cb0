/** Books the demonstration company's first rows as a user's actions would. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { Change } from '../../base/database'
import { demoPickRequests } from './demo'
import { addPickRequest } from './picks'

export async function requestForTheDemo({ sql }: Change) {
  for (const request of demoPickRequests())
    await addPickRequest({ sql, session: { company: DEMO_COMPANY } }, request)
}
