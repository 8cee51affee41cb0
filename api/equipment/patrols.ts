declare module '../lists' {
  interface Lists {
    inspect: PatrolTask
  }
}

export interface PatrolTask {
  id: string
  point: string
  area: string
  owner: string
  /** The user ids of those who may do it. */
  users: number[]
  time: string
  st: string
  done: string
  /** What is checked, and its result. */
  items: { n: string; r: string }[]
}
