/** The locations that a document can name: A-01 to D-05. */
export const LOCATIONS = [...'ABCD'].flatMap((aisle) => [1, 2, 3, 4, 5].map((place) => `${aisle}-0${place}`))
