export interface HrApi {}
