/** The books, cost accounting, and the control of expenses. */
import type { FinanceApi } from '../../api/finance'
import { joinedTopics, type Subsystem } from '../base/subsystem'
import { costing } from './costing'
import { expenses } from './expenses'
import { ledger } from './ledger'

export const finance: Subsystem<FinanceApi> = joinedTopics(ledger, costing, expenses)
