type ReportKey = 'order' | 'emp' | 'att' | 'field' | 'ann' | 'insp' | 'expense'

export interface ReportKind {
  k: ReportKey
  /** Its name, its icon, and what its columns are about. */
  n: string
  i: string
  d: string
  /** How many rows it has for the caller. */
  count: number
}

export interface ReportRow {
  cells: (string | number)[]
}

export interface ReportsApi {
  /** The reports whose records the caller may see. */
  'GET /report/list': { data: ReportKind[] }
  /** `?k=order` */
  'GET /report/table': { data: { headings: string[]; rows: ReportRow[] } }
}
