/** Who looks after what the company spends. */
export const SEES_BUDGETS = { role: 'manager', module: 'fin' } as const

/** Whoever keeps budgets and decides about claims. */
export const BUDGETING = { ...SEES_BUDGETS, edit: true } as const

/** Who sets budgets at once. Others ask for it by a request. */
export const BUDGET_KEEPING = { ...BUDGETING, role: 'admin' } as const
