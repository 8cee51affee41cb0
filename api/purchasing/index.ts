export interface PurchasingApi {}
