export interface ApprovalDocumentsApi {}
