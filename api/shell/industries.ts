/** What an industry brings to a company that works in it. */
export interface Industry {
  code: string
  name: string
  /** Its standard operations, in the order of the work. */
  op_names: string[]
  /** Units of measure, and what is worth recording of a material: one text each, separated by commas. */
  units: string
  fields: string
}

export interface IndustriesApi {
  /** Open: who registers a company chooses from it. */
  'GET /ind/list': { open: true; data: { list: Industry[] } }
}
