export interface ApprovalFormsApi {}
