/** What each state of an account means. */
export type AccountState = '启用' | '禁用' | '待审核'
export const ACCOUNT_STATES: Record<
  AccountState,
  { tone: 'amber' | 'green' | 'red'; waiting?: true; works?: true }
> = {
  启用: { tone: 'green', works: true },
  // Somebody has asked to join; there is no account yet.
  待审核: { tone: 'amber', waiting: true },
  禁用: { tone: 'red' },
}
