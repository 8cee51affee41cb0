export interface CustomersApi {}
