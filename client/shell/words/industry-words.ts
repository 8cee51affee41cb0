/**
 * The system speaks the words of a printing plant; on a device of another industry, its templates are put into that
 * industry's words. This happens once for each template, when it is first copied into the page, so drawing again costs
 * nothing. What a template or the kit shows as a value stays as it is, since a user may have typed it. A label of the
 * system's own that is such a value says so itself: `worded('机台')`.
 */
import type { Amount } from '../../../api/warehouse/units'
import { drawing } from '../../kit/render'
import { INDUSTRY } from './industry'
import { inWordsOf, PLAIN_INDUSTRIES } from './trade-words'

/** Only a text that holds one of these is about printing. */
const KEYWORDS =
  /印刷|春联|油墨|铜版|特种纸|金卡|红卡|烫金|模切|覆膜|裱糊|装订|纸业|印务|机长|机台|胶印|套印|墨辊|橡皮布|水墨|换卷|利是|福字|对联|版材|鸿彩印机|画册|年画/

/** The text in the industry's words: for a word of the system's own that reaches the page as a value. */
export const worded = <T>(text: T, industry = INDUSTRY): T | string => inWordsOf(industry, text)

/**
 * A text or figure for printing plants, and the one for everybody else: an example of what to enter, or a label. Where
 * the latter speaks of machining, `plain` is for those who machine nothing.
 */
export function inTrade<T>(printing: T, otherwise: T, plain = otherwise): T {
  if (INDUSTRY === 'print') return printing
  return PLAIN_INDUSTRIES.includes(INDUSTRY) ? plain : otherwise
}

/** What was made. Where that is nothing yet, it is none of what the industry counts: makers of chemicals weigh theirs. */
export const made = (amounts: readonly Amount[]): readonly Amount[] =>
  amounts.length ? amounts : [{ qty: 0, unit: INDUSTRY === 'chem' ? 'kg' : '件' }]

/** A material for the examples of what to enter. */
export const SAMPLE_MATERIAL = inTrade('铜版纸 250g', '冷轧钢板 1.5mm', '包装袋 30×40cm')

/** Puts every text of a record or a list into the industry's words, in place: for demonstration rows. */
export function reword<T>(value: T, industry = INDUSTRY): T {
  if (typeof value !== 'object' || value === null) return worded(value, industry) as T
  const fields = value as Record<string, unknown>
  for (const key of Object.keys(fields)) fields[key] = reword(fields[key], industry)
  return value
}

/** From now on, templates are drawn in the industry's words. */
export function speakIndustry(industry = INDUSTRY) {
  drawing.creationScope = industry === 'print' ? undefined : industryCopies(industry)
}

/** Copies templates into the page, each in the industry's words. */
export function industryCopies(industry = INDUSTRY) {
  const done = new WeakSet<Node>()
  return {
    importNode(template: Node, deep?: boolean) {
      if (!done.has(template)) {
        done.add(template)
        relabel(template, industry)
      }
      return document.importNode(template, deep)
    },
  }
}

function relabel(template: Node, industry: string) {
  const texts = document.createTreeWalker(template, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (KEYWORDS.test(text.data)) rewordText(text, industry)
  }
}

/** What a field holds stays as it is. */
export function rewordText(text: Text, industry = INDUSTRY) {
  const words = worded(text.data, industry)
  if (words === text.data) return
  const holder = text.parentElement
  if (holder instanceof HTMLTextAreaElement) return
  if (holder instanceof HTMLOptionElement && !keepValue(holder)) return
  text.data = words
}

/** A choice without a value of its own stands for its text, which is what gets stored: it shows new words only. */
function keepValue(option: HTMLOptionElement) {
  if (option.hasAttribute('value')) return true
  // What is drawn into it later would be missing from the value.
  if (option.childNodes.length > 1) return false
  option.value = option.text
  return true
}
