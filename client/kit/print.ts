import { render } from 'lit-html'
import { html, type View } from './page'
import './styles/print.css'

/**
 * Prints a page of its own, or saves it as PDF under its title; what the screen shows stays out of it. On a printed
 * screen itself, `class="no-print"` leaves a part out.
 */
export function printPage(title: string, body: View) {
  const sheet = document.createElement('div')
  sheet.className = 'print-page'
  render(
    html`<h1>${title}</h1>
      ${body}`,
    sheet,
  )
  document.querySelector('.print-page')?.remove()
  document.body.append(sheet)
  const root = document.documentElement
  const before = { title: document.title, theme: root.dataset.theme }
  document.title = title
  root.dataset.theme = 'light'
  addEventListener(
    'afterprint',
    () => {
      document.title = before.title
      if (before.theme) root.dataset.theme = before.theme
      // Phones say so before they have read the page.
      setTimeout(() => sheet.remove(), 2000)
    },
    { once: true },
  )
  print()
}

/** The table of a printed report: the first row holds the headings. */
export function printTable([headings = [], ...rows]: readonly (readonly View[])[]): View {
  return html`<table>
    <thead>
      <tr>
        ${headings.map((cell) => html`<th>${cell}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${rows.map(
        (cells) =>
          html`<tr>
            ${cells.map((cell) => html`<td>${cell}</td>`)}
          </tr>`,
      )}
    </tbody>
  </table>`
}
