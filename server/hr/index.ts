/** Human resources: dossiers, attendance, requests, assessments, the roster and pay. */
import type { HrApi } from '../../api/hr'
import { joined } from '../../api/joined'
import type { Subsystem } from '../base/subsystem'
import { assessments, moveAssessments } from './assessments'
import { attendance } from './attendance'
import { daysTables } from './days'
import { demoAttendance } from './demo'
import { demoRequests } from './demo-requests'
import { dossiers } from './dossiers'
import { endingContracts, lentFilesDue } from './due'
import { approval, moveCalculations, salaryDocuments } from './pay/approval'
import { calculations } from './pay/calculations'
import { corrections } from './pay/corrections'
import { payments } from './pay/payments'
import { payslipsTables } from './pay/kept'
import { wagesCheck } from './pay/payslips'
import { punchRequests, waitingFieldPunches, waitingFixCards, fieldPunchDuty } from './punch-requests'
import { requestDocuments } from './request-documents'
import { requests } from './requests'
import { roster } from './roster'
import { statistics } from './statistics'
import { ownLeaves } from './tellers'
import { transfers, waitingTransfers, settleThoseOf } from './transfers'
import { tellOfPaidSalary, tellOfPaidStay } from './pay/after-pay'

export const hr: Subsystem<HrApi> = {
  endpoints: joined(
    dossiers,
    attendance,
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
  demo: { attendance: demoAttendance, requests: demoRequests },
  waiting: [waitingFieldPunches, waitingFixCards, waitingTransfers, endingContracts, lentFilesDue],
  reminders: [ownLeaves],
  checks: [wagesCheck],
  hears: {
    departmentsJoined: [moveCalculations, moveAssessments],
    documents: [...requestDocuments, salaryDocuments],
    personLeaves: [fieldPunchDuty],
    placeChanged: [settleThoseOf],
    salaryChanged: [tellOfPaidSalary],
    stayChanged: [settleThoseOf, tellOfPaidStay],
  },
}
