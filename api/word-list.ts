/** The words of a text with blanks between them. */
export type Words<Text> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text

/** Many names in a few lines. The compiler knows each, and says which one is misspelt: `words('vWms vWhCheck', 'vPurchases')`. */
export const words = <Text extends string>(...lines: Text[]) => lines.join(' ').split(' ') as Words<Text>[]
