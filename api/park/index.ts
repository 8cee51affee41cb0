export interface ParkApi {}
