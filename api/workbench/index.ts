import type { AssistantApi } from './assistant'
import type { TodosApi } from './todos'
import type { HomeApi } from './workbench'

export interface WorkbenchApi extends TodosApi, HomeApi, AssistantApi {}
