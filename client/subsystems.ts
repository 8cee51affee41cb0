/** The one list of what the client is made of. It loads behind the sign-in card. */
// Their own sheets refine this one, so it comes before them.
import './kit/styles/records.css'
import { joined } from '../api/joined'
import * as approvalDocuments from './approval/documents/screens'
import * as approvalForms from './approval/forms/screens'
import * as commerce from './commerce/screens'
import * as enterprise from './enterprise/screens'
import * as equipment from './equipment/screens'
import * as finance from './finance/screens'
import * as hr from './hr/screens'
import * as meetings from './meetings/screens'
import * as messaging from './messaging/screens'
import * as org from './org/screens'
import * as park from './park/screens'
import * as floor from './production/floor/screens'
import * as materials from './production/materials/screens'
import * as workOrders from './production/orders/screens'
import * as structure from './production/structure/screens'
import * as purchasing from './purchasing/screens'
import * as customers from './sales/customers/screens'
import * as salesOrders from './sales/orders/screens'
import * as warehouse from './warehouse/screens'
import * as workbench from './workbench/screens'
import type { Hooks } from './shell/session/hooks'
import { speakIndustry } from './shell/words/industry-words'

/** Their hooks run in this order. */
const subsystems = [
  org,
  approvalForms,
  approvalDocuments,
  structure,
  floor,
  materials,
  workOrders,
  warehouse,
  purchasing,
  customers,
  salesOrders,
  equipment,
  hr,
  finance,
  messaging,
  meetings,
  park,
  commerce,
  enterprise,
  workbench,
] as const

/** Every screen by its name: one flat namespace, from which `show` is typed. */
export const screens = joined(...subsystems.map((each) => each.screens))
type All = typeof screens
declare module './shell/routing/screen-names' {
  interface Screens extends All {}
}
export const hooks: Hooks[] = subsystems.map((each) => ('hooks' in each ? each.hooks : {}))

// Every screen loads through this list, so all of them are drawn in the industry's words.
speakIndustry()
