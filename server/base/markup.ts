/** HTML for the small public pages that the back end writes itself. */

export class Markup {
  constructor(readonly text: string) {}
}

/** Escapes every value that isn't markup itself. */
export function markup(
  strings: TemplateStringsArray,
  ...values: (string | number | Markup | (string | Markup)[])[]
) {
  const textOf = (value: string | number | Markup) =>
    value instanceof Markup
      ? value.text
      : String(value).replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`)
  return new Markup(
    String.raw({ raw: strings }, ...values.map((value) => [value].flat().map(textOf).join(''))),
  )
}
