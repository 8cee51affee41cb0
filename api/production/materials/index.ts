export interface MaterialsApi {}
