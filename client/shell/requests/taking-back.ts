import type { Reply } from '../../../api/contract'
import { link } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { saved } from './service'

/** The way out for whoever has mistyped a figure of the record `what`. */
export const takeBack = (request: () => Promise<Reply<unknown>>, what = '这条记录', next?: () => unknown) =>
  link('撤回', async () => {
    if (await ask(`撤回${what}？\n数字填错时，撤回后重新录入`))
      await saved(request(), { done: '已撤回', next })
  })
