import type { InCompany } from '../../base/lists'
export async function overheadByMonth(_reading: InCompany) {
  return new Map<string, number>()
}
