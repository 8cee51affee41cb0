export interface FloorApi {}
