import type { Hooks } from '../../shell/hooks'

export const screens = {
  vApprovalCenter: () => import('./centre/centre'),
  vBatchApprove: () => import('./centre/batch'),
  vMyDocs: () => import('./centre/mine'),
  vApprovalChat: () => import('./centre/feed'),
  vDocDetail: () => import('./detail/detail'),
  vDocView: () => import('./detail/reading'),
  vTodoDetail: () => import('./detail/typed'),
  vFlowInfo: () => import('./detail/typed'),
  vDocTrace: () => import('./trace/trace'),
  vNewDoc: () => import('./filing/launcher'),
  vApprovalDash: () => import('./dashboard'),
  vNewDocForm: () => import('./filing/new-document'),
  vApprHistory: () => import('./filing/history'),
}

export const hooks: Hooks = { bars: [async () => (await import('./business-lists')).loadBusinessLists()] }
