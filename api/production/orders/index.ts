export interface WorkOrdersApi {}
