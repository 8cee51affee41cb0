/** Small files of each kind that the previews read, made on the spot. They serve the client's tests and the roads. */
import { utils, write } from '@e965/xlsx'
import { strToU8, zipSync } from 'fflate'

const zipOf = (texts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(texts).map(([name, text]) => [name, strToU8(text)])))

const FORMATS = 'http://schemas.openxmlformats.org'

/** A paragraph of text, and a link to `address`. */
export function docxOf(text: string, address = 'https://example.com/') {
  return zipOf({
    'word/document.xml': `<w:document xmlns:w="${FORMATS}/wordprocessingml/2006/main"
      xmlns:r="${FORMATS}/officeDocument/2006/relationships"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p>
      <w:p><w:hyperlink r:id="a"><w:r><w:t>链接</w:t></w:r></w:hyperlink></w:p></w:body></w:document>`,
    'word/_rels/document.xml.rels': `<Relationships xmlns="${FORMATS}/package/2006/relationships"><Relationship Id="a"
      Type="${FORMATS}/officeDocument/2006/relationships/hyperlink" Target="${address}" /></Relationships>`,
  })
}

export function workbookOf(sheets: Record<string, unknown[][]>, bookType: 'xlsx' | 'xls' = 'xlsx') {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(sheets))
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name)
  return new Uint8Array(write(book, { type: 'array', bookType }) as ArrayBuffer)
}

/** The text of each slide by the slide's number. */
export function pptxOf(slides: Record<string, string>) {
  const entries = Object.entries(slides).map(([number, text]) => [
    `ppt/slides/slide${number}.xml`,
    `<s xmlns:a="${FORMATS}/drawingml/2006/main"><a:t>${text}</a:t></s>`,
  ])
  return zipOf(Object.fromEntries(entries.toReversed()))
}

/** One page that says "发票" in a Chinese font which isn't embedded, as electronic invoices often do. */
export function pdfFile() {
  const text = 'BT /F 80 Tf 20 70 Td <53D17968> Tj ET'
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    `<</Length ${text.length}>>stream\n${text}\nendstream`,
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/FontDescriptor 7 0 R' +
      '/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>>>',
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6>>',
  ]
  const body = objects.map((each, at) => `${at + 1} 0 obj\n${each}\nendobj\n`).join('')
  return strToU8(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R>>\n%%EOF`)
}
