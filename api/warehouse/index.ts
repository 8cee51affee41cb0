export interface WarehouseApi {}
