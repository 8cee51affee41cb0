/** Nothing was done yet: the user has to agree first. The same request with `confirmed` says yes. */
export interface Question {
  question: string
}

export const isQuestion = (data: unknown): data is Question =>
  typeof (data as Partial<Question> | null)?.question === 'string'
