/** What an action would book has perhaps been booked already, by a colleague or on another screen. */
export interface Twin {
  /** What was found, as `twins` names it in the body of the repeated request. */
  id: string
  /** What the user reads on the button that says so: "同一批". */
  same: string
  /** The other button, where what was found is no event: "从今天起". `same` is then the whole text of its own. */
  other?: string
  /** A third button, where what was found waits for something that may never come: "是另外的，那笔不再登记". */
  never?: string
  /** It was entered for a paper by hand, which isn't needed then. */
  drops?: true
}

/** What the user has said: it is the same event, or another one, which may be all that there is. */
export type TwinAnswers = Record<string, 'same' | 'other' | 'never'>
