import { isDemoCompany } from '../storage/lists'

/** For a figure that nothing measures: the demonstration shows its made-up value, a real company a dash. */
export const simulated = (text: string) => (isDemoCompany() ? text : '—')
