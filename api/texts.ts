/** The beginning of a text. It never ends within an emoji's two halves. */
export const firstLetters = (text: string, count: number) => [...text].slice(0, count).join('')
