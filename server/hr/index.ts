/** Human resources: dossiers, attendance, requests, assessments, the roster and pay. */
import type { HrApi } from '../../api/hr'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { assessments, moveAssessments } from './assessments'
import { punching } from './attendance/punching'
import { daysTables } from './attendance/days'
import { demoAttendance } from './demo'
import { demoRequests } from './demo-requests'
import { dossiers } from './dossiers'
import { endingContracts, endingTrials, lentFilesDue, ownLeaves } from './todos'
import { approval, moveCalculations, salaryDocuments } from './pay/approval'
import { calculations } from './pay/calculations'
import { corrections } from './pay/corrections'
import { payments } from './pay/payments'
import { payslipsTables } from './pay/kept'
import { wagesCheck } from './pay/payslips'
import { settledLate } from './pay/upgrade'
import {
  punchRequests,
  waitingFieldPunches,
  waitingFixCards,
  fieldPunchDuty,
} from './attendance/punch-requests'
import { requestDocuments } from './applications/request-documents'
import { requests } from './applications/requests'
import { roster } from './roster'
import { statistics } from './attendance/statistics'
import { transfers, waitingTransfers, settleThoseOf } from './applications/transfers'

/**
 * Importing a module registers nothing by itself: a new group of endpoints has to go into
 * `joined`, and a new table, to-do, check or listener into its own entry here. Apart from joining
 * the endpoints, this object only gathers what the neighbouring modules export. `requestDocuments`
 * is spread because it holds several entries, while `salaryDocuments` is a single one.
 * `settleThoseOf` is listed for both a changed place and a changed stay, so a change to it affects
 * both events and it has to accept the arguments of either. When departments are joined,
 * calculations and assessments each have a listener of their own.
 */
export const hr: Subsystem<HrApi> = {
  endpoints: joined(
    dossiers,
    punching,
    punchRequests,
    statistics,
    requests,
    transfers,
    assessments,
    roster,
    calculations,
    corrections,
    approval,
    payments,
  ),
  tables: { attendance: daysTables, payslips: payslipsTables },
  upgrades: { settledLate },
  demo: { attendance: demoAttendance, requests: demoRequests },
  waiting: [waitingFieldPunches, waitingFixCards, waitingTransfers, endingContracts, lentFilesDue],
  reminders: [ownLeaves, endingTrials],
  checks: [wagesCheck],
  hears: {
    departmentsJoined: [moveCalculations, moveAssessments],
    documents: [...requestDocuments, salaryDocuments],
    personLeaves: [fieldPunchDuty],
    placeChanged: [settleThoseOf],
    stayChanged: [settleThoseOf],
  },
}
