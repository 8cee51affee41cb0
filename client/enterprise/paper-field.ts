import { html, button, buttons, type View } from '../kit/page'
import { field } from '../kit/form'
import { choosePicture, type Scaling } from '../kit/pictures'
import './enterprise.css'

interface Options {
  scaling: Scaling
  value?: string
  /** What stands there while no picture is chosen. */
  none?: View
  /** The message when no picture is chosen. */
  required?: string
}

/** A form's field for the photo of a paper, such as a business licence: shown at full width, as a data address. */
export function paperField(label: string, upload: string, { scaling, value = '', none, required }: Options) {
  return field.custom(
    label,
    value,
    (picture, change) =>
      html`<div class="stacked paper-field">
        ${picture ? html`<img src=${picture} alt=${label} />` : none}
        ${buttons(
          picture && button('重选', () => change('')),
          button(upload, async () => change((await choosePicture(scaling)) ?? picture)),
        )}
      </div>`,
    { required },
  )
}
