/** The colours of chips, bars, dots and edges: by name, or a fixed one such as `#0ea5e9`. */
export type Colour = 'blue' | 'green' | 'yellow' | 'amber' | 'red' | 'pur' | 'gray' | `#${string}`

/** The class that a colour adds to an element. */
export const hue = (colour: Colour) => (colour.startsWith('#') ? 'own-hue' : colour)

/** The element's own style for a colour that has no name. */
export const hueStyle = (colour: Colour) => (colour.startsWith('#') ? `--own: ${colour}` : '')
