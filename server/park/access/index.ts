/** Access control: doors, who may pass them, attendance from their records, and visitors. */
import { joined } from '../../../api/joined'
import type { AccessApi } from '../../../api/park/access'
import type { Subsystem } from '../../base/subsystem'
import { gatewayKey, gatewayKeyTables } from '../gateway-key'
import { attendance, attendanceTables } from './attendance'
import { accessDemo, demoTraffic, fillDemoCompany } from './demo'
import { doors, doorsTables } from './doors'
import { escalateVisits, escalation, escalationTables } from './escalation'
import { expiredVisitorInvitations, invitations, invitationsTables, serveVisitorPages } from './invitations'
import { passagesTables } from './passages'
import { persons, personsTables, movePersons } from './persons'
import { serveDoorReports, serveTimeClocks } from './reports'
import { visitors, visitorsInside, waitingVisitors, visitorDuty } from './visitors'
import { visitsTables } from './visits'

/**
 * Joins the endpoints, tables, jobs and waiting lists of the access modules into the one object
 * that describes this subsystem. Routes that don't fit the endpoint scheme are added to the app by
 * `attach`. Through `hears` it reacts to changes elsewhere: when departments are joined,
 * `movePersons` points authorisations at the remaining one, since `holdersOf` finds today's
 * department by `dept_id`.
 */
export const access: Subsystem<AccessApi> = {
  endpoints: joined(doors, persons, gatewayKey, attendance, visitors, invitations, escalation, accessDemo),
  tables: {
    gatewayKeys: gatewayKeyTables,
    accessDoors: doorsTables,
    accessPersons: personsTables,
    accessPassages: passagesTables,
    accessAttendance: attendanceTables,
    visits: visitsTables,
    visitorInvitations: invitationsTables,
    visitorEscalation: escalationTables,
  },
  waiting: [waitingVisitors, visitorsInside],
  demo: { access: fillDemoCompany },
  jobs: { escalateVisits, expiredVisitorInvitations, demoTraffic },
  attach(app, database) {
    serveDoorReports(app, database)
    serveTimeClocks(app, database)
    // Registers its routes in a Fastify scope of their own, so its form parser and its HTML error
    // replies don't affect the door and time clock routes above.
    serveVisitorPages(app, database)
  },
  hears: {
    departmentsJoined: [movePersons],
    personLeaves: [visitorDuty],
  },
}
