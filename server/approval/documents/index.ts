/** Approval documents. Other subsystems come in by `fileDocument` and `onStatus` (`door.ts`). */
import type { ApprovalDocumentsApi } from '../../../api/approval/documents'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { claimFiguresTables } from './claim-figures'
import { dashboard } from './dashboard'
import { decisions, standingIn, standInForLeaver, ownDocumentDuty, decisionDuty } from './decisions'
import { demoClaim } from './demo'
import { filing } from './filing'
import { invoices, invoicesTables } from './invoices'
import { overviews, waitingDocuments } from './overviews'
import { payouts } from './payouts'
import { reminders } from './reminders'
import { documentsTables } from './store'

/**
 * The joined endpoints share these tables. A claim filed through one group enters its invoice in
 * the register under its document number. When another document repeats the claim, the register's
 * code marks the old one in claim_figures, finding it there by the id that approval_documents
 * holds for that number. So those three sets of tables have to exist together.
 */
export const approvalDocuments: Subsystem<ApprovalDocumentsApi> = {
  endpoints: joined(filing, decisions, payouts, reminders, overviews, invoices, dashboard),
  tables: {
    approvalDocuments: documentsTables,
    usedInvoices: invoicesTables,
    claimFigures: claimFiguresTables,
  },
  demo: { approvalDocuments: demoClaim },
  jobs: { standingIn },
  waiting: [waitingDocuments],
  hears: {
    personLeaves: [ownDocumentDuty, decisionDuty],
    stayChanged: [standInForLeaver],
  },
}
