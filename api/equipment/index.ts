export interface EquipmentApi {}
