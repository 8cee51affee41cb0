import { nothing } from 'lit-html'
import { type Act, button, ways, note } from '../../kit/page'
import { tag } from '../../kit/records'
import { isDemoCompany } from './lists'

/** Stands in the head of a screen whose records colleagues don't see, as this device alone keeps them. */
export const onlyHere = () => tag('仅本机', 'amber')

/** On such a screen, the way to the records that colleagues share, and why a real company looks for them first. */
export const companysOwn = (text: string, open: Act) =>
  isDemoCompany() || !open ? nothing : ways(button(text, open, 'main'), note('本页内容只存本机，同事看不到'))
