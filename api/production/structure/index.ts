export interface StructureApi {}
