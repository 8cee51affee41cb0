export interface CommerceApi {}
