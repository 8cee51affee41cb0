import type { ProcessLogsApi } from './process-logs'

export interface StructureApi extends ProcessLogsApi {}
