/** The one list of what the back end is made of. */
import type { Api } from '../api/contract'
import { joined } from '../api/joined'
import type { Endpoints } from './base/endpoints'
import { letHear } from './base/hears'
import { pruneAnswers } from './base/request-keys'
import { pruneToldApart } from './base/same-event'
import type { Subsystem } from './base/subsystem'
import { baseTables } from './base/tables'
import type { Upgrade } from './base/upgrades'
import { approval } from './approval'
import { commerce } from './commerce'
import { enterprise } from './enterprise'
import { equipment } from './equipment'
import { finance } from './finance'
import { healthOver } from './finance/ledger/health'
import { hr } from './hr'
import { meetings } from './meetings'
import { messaging } from './messaging'
import { org } from './org'
import { park } from './park'
import { production } from './production'
import { purchasing } from './purchasing'
import { sales } from './sales'
import { shell } from './shell'
import { warehouse } from './warehouse'
import { workbenchOver } from './workbench'

/** Tables are made in this order, and the workbench tells in this order. */
const others = [
  shell,
  messaging,
  org,
  approval,
  production,
  warehouse,
  purchasing,
  sales,
  equipment,
  hr,
  finance,
  // Before the meetings: the demonstration's first meeting room binds the park's office devices.
  park,
  meetings,
  commerce,
  enterprise,
] as const
/**
 * These two are built from the finished list of the others, so neither is handed itself or the
 * other. Standing last, they also come last in everything joined below.
 */
const all = [...others, workbenchOver(others), healthOver(others)] as const

/**
 * The wider type lets the lines below read optional parts such as `hears` and `jobs` from each
 * one, with an empty value where it has none.
 */
export const subsystems: readonly Subsystem[] = all
// Runs as soon as this module is imported, with the hearers of all subsystems in one call.
letHear(subsystems.flatMap(({ hears }) => hears ?? []))
/**
 * Joined from `all`, whose tuple keeps each subsystem's exact endpoints, so that the type checker
 * can hold the result against `Api`. The wider `subsystems` has lost them.
 */
export const endpoints: Endpoints<Api> = joined(...all.map((each) => each.endpoints))
/**
 * The base tables are passed first, ahead of those of the subsystems.
 */
export const tables = joined(baseTables, ...subsystems.map((each) => each.tables ?? {}))
export const upgrades: Record<string, Upgrade> = joined(...subsystems.map((each) => each.upgrades ?? {}))
export const demos = joined(...subsystems.map((each) => each.demo ?? {}))
export const jobs = joined({ pruneAnswers, pruneToldApart }, ...subsystems.map((each) => each.jobs ?? {}))
