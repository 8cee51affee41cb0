/**
 * The colours of chips, bars, dots and edges: by name, or a fixed one such as `#0ea5e9`. Of a record, amber says that it
 * waits for somebody, blue that it is under way, green that all went well, red that it was refused or is broken, and gray
 * that nothing happens with it. A state has one colour in all lists.
 */
export type Colour = 'blue' | 'green' | 'yellow' | 'amber' | 'red' | 'pur' | 'gray' | `#${string}`

/** The class that a colour adds to an element. */
export const hue = (colour: Colour) => (colour.startsWith('#') ? 'own-hue' : colour)

/** The element's own style for a colour that has no name. */
export const hueStyle = (colour: Colour) => (colour.startsWith('#') ? `--own: ${colour}` : '')
