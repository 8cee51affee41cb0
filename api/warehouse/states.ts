/** What the states of stock counts and transfers mean. */

export type CountState = '待审批' | '已完成' | '已驳回'
export const COUNT_STATES: Record<CountState, { undecided?: true; rejected?: true }> = {
  待审批: { undecided: true },
  已完成: {},
  已驳回: { rejected: true },
}

export type TransferState = '运输中' | '已入库'
export const TRANSFER_STATES: Record<TransferState, { moving?: true }> = {
  运输中: { moving: true },
  已入库: {},
}
