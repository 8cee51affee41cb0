/** How much the meeting centre takes. */

export const MOST_PHOTOS = 12
/** Of rows, and of seats in a row. */
export const MOST_ROWS = 30
export const MOST_AGENDA_ITEMS = 20
export const MOST_FILE_BYTES = 20 * 1024 * 1024
/** How many past meetings the list shows. */
export const HISTORY = 12
