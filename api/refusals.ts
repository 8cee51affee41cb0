/** With these words the back end's refusals begin, so that a screen knows them: asking again doesn't help. */
export const NO_RIGHT = '没有权限'
export const SIGNED_OUT = '登录已失效'
