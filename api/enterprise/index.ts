import type { ProfilesApi } from './profiles'

export interface EnterpriseApi extends ProfilesApi {}
