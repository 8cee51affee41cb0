/** The smart park. Each topic declares what it brings, and this file joins them. */
import { joined } from '../../api/joined'
import type { ParkApi } from '../../api/park'
import type { Subsystem } from '../base/subsystem'
import { access } from './access'
import { cameras } from './cameras'
import { fire } from './fire'
import { office } from './office'
import { store } from './store'

const topics = [access, cameras, fire, office, store] as const

export const park: Subsystem<ParkApi> = {
  endpoints: joined(...topics.map((each) => each.endpoints)),
  tables: joined(...topics.map((each) => each.tables ?? {})),
  demo: joined(...topics.map((each) => each.demo ?? {})),
  jobs: joined(...topics.map((each) => each.jobs ?? {})),
  attach: (app, database) => topics.forEach((each) => each.attach?.(app, database)),
  waiting: topics.flatMap((each) => each.waiting ?? []),
  reminders: topics.flatMap((each) => each.reminders ?? []),
}
