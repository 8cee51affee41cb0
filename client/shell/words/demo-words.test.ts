/*
 * Draws one text as the demonstration's company and then as a real one, and compares what the page
 * shows with what its fields keep.
 */
import { html } from 'lit-html'
import { expect, onTestFinished, test } from 'vitest'
import { render } from '../../kit/render'
import { speakDemo } from './demo-words'
import { device } from '../storage/device'

function enter(id: number) {
  device.write('ly_company', { id, name: '' })
  speakDemo()
}

test('records of the demonstration are shown in the device’s words, and those of a real company as they are', async () => {
  const place = document.createElement('div')
  document.body.append(place)
  onTestFinished(() => place.remove())
  async function shown(dept: string) {
    render(
      html`<b>${dept}</b><input .value=${dept} placeholder=${dept} /><select>
          <option .value=${dept}>${dept}</option>
        </select>`,
      place,
    )
    // The observer reports after the drawing code has run, so the texts are read a frame later,
    // when they have been reworded.
    await new Promise(requestAnimationFrame)
    const [label, input, select] = place.children as unknown as [
      HTMLElement,
      HTMLInputElement,
      HTMLSelectElement,
    ]
    return [label.textContent, input.placeholder, input.value, select.value, select.options[0]!.text]
  }

  enter(8)
  // `.value` gives the option a value attribute, so its text may change while what would be stored
  // stays 印刷车间.
  expect(await shown('印刷车间')).toEqual(['生产车间', '生产车间', '印刷车间', '印刷车间', '生产车间'])
  // Drawing again changes the same text.
  expect(await shown('后道车间')).toEqual(['装配车间', '装配车间', '后道车间', '后道车间', '装配车间'])
  // This disconnects the observer; otherwise 印刷组 would turn into 生产组.
  enter(9)
  expect(await shown('印刷组')).toEqual(Array(5).fill('印刷组'))
})
