import type { Meant } from '../../../../../api/approval/model'
import type { View } from '../../../../kit/page'

/** What a control holds. All but the files goes into a draft. */
export interface Entry {
  /** What was typed or chosen. */
  text: string
  /** The chosen options of a multiple choice, or the two days of a range. */
  parts?: string[]
  /** The cells of a detail table. */
  rows?: string[][]
  files?: File[]
  /** "longitude,latitude" of a location. */
  coord?: string
  /** What a picker shows beside its value: a person's department, a customer's address. */
  about?: string
  /** The person, the department, the customer or the supplier that was picked. */
  who?: Pick<Meant, 'id' | 'emp' | 'party'>
}

/** Draws a control. `hold` takes what the user has changed, and `id` is the control's element id. */
export type Control = (entry: Entry, hold: (next: Entry) => void, id: string) => View
