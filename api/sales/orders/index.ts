export interface SalesOrdersApi {}
