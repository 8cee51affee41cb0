/** An operation that is the reader's to report on. */
export const jobKey = (order: string, operation: number) => `${order} ${operation}`

/** What waits for a manager. The manager's own records stand above, some of them with the same id. */
export const waitingKey = (id: number) => `waiting ${id}`
