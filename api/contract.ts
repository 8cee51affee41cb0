/**
 * The contract between the client and the back end. Each subsystem lists its requests in its own folder:
 * `'PUT /member/:id': { body: MemberEdit; data: null }`. Paths are relative to `/api`.
 */
import type { ApprovalApi } from './approval'
import type { CommerceApi } from './commerce'
import type { EnterpriseApi } from './enterprise'
import type { EquipmentApi } from './equipment'
import type { FinanceApi } from './finance'
import type { HealthApi } from './finance/ledger/health'
import type { HrApi } from './hr'
import type { MeetingsApi } from './meetings'
import type { MessagingApi } from './messaging'
import type { OrgApi } from './org'
import type { ParkApi } from './park'
import type { ProductionApi } from './production'
import type { PurchasingApi } from './purchasing'
import type { SalesApi } from './sales'
import type { ShellApi } from './shell'
import type { Twin } from './same-event'
import type { WarehouseApi } from './warehouse'
import type { WorkbenchApi } from './workbench'

/**
 * Every request. `data` is what a successful reply holds, or null; `body` is what is sent; `beside` names the fields
 * that a reply carries beside `data`; and `open: true` marks a request that needs no session.
 */
export interface Api
  extends
    ApprovalApi,
    CommerceApi,
    EnterpriseApi,
    EquipmentApi,
    FinanceApi,
    HealthApi,
    HrApi,
    MeetingsApi,
    MessagingApi,
    OrgApi,
    ParkApi,
    ProductionApi,
    PurchasingApi,
    SalesApi,
    ShellApi,
    WarehouseApi,
    WorkbenchApi {}

/**
 * `ok` false carries a Chinese message meant for the user. Where an edit came too late, `stands` has the present values of
 * the fields that somebody else has changed; where the same may have been entered already, `twin` says what to ask.
 */
export type Reply<Data = unknown, Beside = unknown> =
  | ({ ok: true; msg?: string; data: Data } & Partial<Beside>)
  | ({
      ok: false
      msg?: string
      data?: undefined
      offline?: boolean
      stands?: object
      twin?: Twin
      /** The user has said that it is entered already, or has cancelled: nothing has failed. */
      dropped?: 'known' | 'cancelled'
    } & Partial<Beside>)

export type Method = 'GET' | 'POST' | 'PUT'

/** `/member/7?x=1` answers to the route `/member/:id`; a route without a parameter goes first. */
type WithoutQuery<Path extends string> = Path extends `${infer Before}?${string}` ? Before : Path
type Filled<Path extends string> = Path extends `${infer Before}/:${string}/${infer After}`
  ? `${Before}/${string}/${Filled<After>}`
  : Path extends `${infer Before}/:${string}`
    ? `${Before}/${string}`
    : Path
type Fitting<M extends Method, Path extends string> = {
  [Key in keyof Api]: Key extends `${M} ${infer Known}` ? (Path extends Filled<Known> ? Key : never) : never
}[keyof Api]

export type RouteOf<M extends Method, Path extends string> = `${M} ${WithoutQuery<Path>}` extends keyof Api
  ? `${M} ${WithoutQuery<Path>}`
  : Fitting<M, WithoutQuery<Path>>

export type DataOf<Key> = Key extends keyof Api ? Api[Key]['data'] : never
export type BodyOf<Key> = Key extends keyof Api
  ? Api[Key] extends { body: infer Body }
    ? Body
    : undefined
  : never
export type BesideOf<Key> = Key extends keyof Api
  ? Api[Key] extends { beside: infer Beside }
    ? Beside
    : unknown
  : never
