/*
 * Checks how words of printing are replaced, first in plain strings and records, then in lit
 * templates drawn into a detached element. The template tests go through the shared
 * `drawing.creationScope`, whose `importNode` rewords a template just before its first copy. The
 * scope must therefore be set before a view is drawn. Words that arrive as values are expected to
 * come out unchanged.
 */
import { html, type TemplateResult } from 'lit-html'
import { afterEach, expect, test } from 'vitest'
import { button, callout, card, empty, facts, fold, notes, page } from '../../kit/page'
import { asOptions, chips } from '../../kit/choices'
import { barRow, kpi, tiles } from '../../kit/records'
import { field, form } from '../../kit/form'
import { drawing, render } from '../../kit/render'
import { table } from '../../kit/table'
import { worded, reword, industryCopies, speakIndustry } from './industry-words'

// The scope outlives a test; `print` sets it back to undefined, so the next test starts without
// the industry of this one.
afterEach(() => speakIndustry('print'))

function drawn(view: TemplateResult, industry = 'general') {
  drawing.creationScope = industryCopies(industry)
  const place = document.createElement('div')
  render(view, place)
  return place
}

test('longer words go before the words they contain', () => {
  // Some words start alike: if 印刷 were tried before 印刷车间, the first case would give 加工车间. 电机台数 and
  // 印刷包装 have no replacement, so the 机台 and 印刷 within them survive.
  const cases: [string, general: string, electronics: string][] = [
    ['印刷车间', '生产车间', 'SMT车间'],
    ['大豆油墨', '切削液', '锡膏'],
    ['副机长和机长', '副组长和班组长', '副组长和线长'],
    ['后道车间模切完成，转装订', '装配车间切割完成，转装配', '组装车间分板完成，转组装'],
    ['电机台数', '电机台数', '电机台数'],
    ['印刷包装行业的印刷机', '印刷包装行业的加工中心', '印刷包装行业的贴片机'],
  ]
  for (const [printing, general, electronics] of cases) {
    expect([worded(printing, 'metal'), worded(printing, 'electron'), worded(printing, 'print')]).toEqual([
      general,
      electronics,
      printing,
    ])
  }
  // The plainer industries take two steps: 纸张 becomes 板材 and then 主料, while 机台 becomes 机床 and then
  // 机台 again.
  expect(['纸张 · 半成品', '设备 / 机台', '如：印刷车间'].map((text) => worded(text, 'food'))).toEqual([
    '主料 · 半成品',
    '设备 / 机台',
    '如：生产车间',
  ])
  expect(worded('纸张/油墨/换版调机', 'general')).toBe('主料/辅料/换型调机')
  expect(reword({ team: '印刷组', of: [{ n: 3, dept: '装订组' }] }, 'general')).toEqual({
    team: '生产组',
    of: [{ n: 3, dept: '装配组' }],
  })
})

test('the system’s words change, what people typed and what is stored does not', () => {
  const name = '老王的印刷机台'
  const place = drawn(
    html`<h1 title="机台">机台 HC-1040 · ${name}</h1>
      <i>HC-1040</i>
      <input placeholder="印刷" value="印刷" />
      <textarea>印刷</textarea>
      <select>
        <option>印刷</option>
        <option value="p">印刷</option>
      </select>`,
  )
  // The heading's own text holds 机台, so all of it is reworded, HC-1040 included; the same model
  // alone in the next element comes with no keyword and is left.
  expect(place.querySelector('h1')!.textContent).toBe(`机床 HL-850 · ${name}`)
  expect(place.querySelector('h1')!.title).toBe('机台')
  expect(place.querySelector('i')!.textContent).toBe('HC-1040')
  expect(place.querySelector('input')!.value + place.querySelector('textarea')!.value).toBe('印刷印刷')
  // The first option has no value attribute, so its old text 印刷 is fixed as its value before it
  // shows 加工.
  expect([...place.querySelectorAll('option')].map(({ value, text }) => [value, text])).toEqual([
    ['印刷', '加工'],
    ['p', '加工'],
  ])
})

test('a long list is put into new words once, and drawing it again does nothing more', () => {
  const view = (rows: number[]) =>
    html`${rows.map((row) => html`<p>机台 ${row}</p>`)}` as unknown as TemplateResult
  const rows = Array.from({ length: 1000 }, (_, row) => row)
  const place = drawn(view(rows))
  expect(place.textContent).toContain('机床 999')
  let copies = 0
  // Counts copies from here on: the second drawing has the same templates in the same places, so
  // lit just changes their values.
  drawing.creationScope = { importNode: (node, deep) => (copies++, document.importNode(node, deep)) }
  render(view(rows.map((row) => row + 1)), place)
  expect(place.textContent).toContain('机床 1000')
  expect(copies).toBe(0)
})

test.each([
  ['general', html`<b>机台</b>`, '机床'],
  ['electron', html`<b>机台</b>`, '产线'],
])(
  'on a device of the industry %s, the kit shows users’ words as they typed them',
  (industry, own, shown) => {
    speakIndustry(industry)
    const typed = ['印刷', '模切', '贴片', '机台 3', '华东印务'] as const
    const [step, next, electronic, machine, firm] = typed
    const entry = form({
      op: field.select(step, typed, { value: next, none: false, note: electronic }),
      others: field.many(machine, typed, { note: firm }),
    })
    const place = document.createElement('div')
    const pieces = [
      page(
        { back: [step, Boolean], title: firm, sub: next },
        card(machine, callout(step)),
        fold(next, notes(firm)),
      ),
      [facts([step, next]), empty(step), button(next, Boolean), kpi(step, 1, next, machine)],
      [chips(asOptions(typed), step, Boolean), tiles([{ icon: '🖨', label: step, open: Boolean }])],
      [barRow(machine, 1, 1, 'blue', step), table([next], [[step, (name) => name]])],
      entry.fields(),
    ]
    render(html`${own}${pieces}`, place)
    const texts = new Set<string>()
    const walker = document.createTreeWalker(place, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) texts.add(walker.currentNode.textContent!.trim())
    // Texts without Chinese characters, such as figures and icons, are dropped. A typed word that
    // got reworded would be missing here, and its replacement would be one too many.
    const words = [...texts].filter((text) => /\p{Script=Han}/u.test(text))
    expect(words.toSorted()).toEqual([shown, ...typed].toSorted())
  },
)
