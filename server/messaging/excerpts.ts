/** How many rows a screen has asked for by `?most=`. It asks for more when the user wants older ones. */
export function mostOf({ most }: Record<string, string | undefined>) {
  return Math.min(5000, Math.max(1, Math.trunc(Number(most)) || 50))
}

/** The beginning of a text. It never ends within an emoji's two halves. */
export const cut = (text: string, letters: number) => [...text].slice(0, letters).join('')
