/** What the device didn't take, so that only this page has it. Who leaves the page would lose it, and is asked. */
export const unsaved = new Set<object>()
