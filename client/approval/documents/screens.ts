/*
 * Maps the names of the approval screens to dynamic imports, so that a screen's module is loaded
 * when its entry is called; screensOf adds two names that share one module.
 */
import { screensOf } from '../../shell/routing/screens-of'
export const screens = {
  vApprovalCenter: () => import('./centre/centre'),
  vBatchApprove: () => import('./centre/batch'),
  vMyDocs: () => import('./centre/mine'),
  vApprovalChat: () => import('./centre/feed'),
  vDocDetail: () => import('./detail/detail'),
  vDocView: () => import('./detail/reading'),
  ...screensOf(() => import('./detail/own-screens'), 'vTodoDetail vFlowInfo'),
  vDocTrace: () => import('./trace/trace'),
  vNewDoc: () => import('./filing/launcher'),
  vApprovalDash: () => import('./dashboard'),
  vNewDocForm: () => import('./filing/new-document'),
  vApprHistory: () => import('./filing/history'),
}
