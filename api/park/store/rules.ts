/** The kinds of a shop's costs, and when its stock runs short. */

/** In the order of the cost structure. */
export const COST_KINDS = {
  purchase: '原料采购',
  salary: '人工工资',
  rent: '房租',
  elec: '电费',
  gas: '燃气',
  water: '水费',
  property: '物业',
  other: '其他',
} as const
export type CostKind = keyof typeof COST_KINDS

/** In the order of the form. */
export const EXPENSE_KINDS = ['rent', 'water', 'elec', 'gas', 'property', 'salary', 'other'] as const
export type ExpenseKind = (typeof EXPENSE_KINDS)[number]

/** An item exactly at its level is warned too; a level of 0 never warns. */
export const isWarned = ({ qty, warn_qty }: { qty: number; warn_qty: number }) =>
  warn_qty > 0 && qty <= warn_qty
