/** A reason for the user, which says more than that the file can't be read. */
export class PreviewFault extends Error {}

export const TOO_LARGE = '文件过大，请下载查看'
