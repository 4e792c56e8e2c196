// What stands on a page, as Playwright's server describes it to agents: a line for each element, with its role, its name,
// its text, and the reference by which it can be clicked.

import { jsonIn, textOf } from '../../../../common/json'
import { literally } from '../../../../common/texts'

interface PageElement {
  role: string
  /** As a screen reader says it: a button's label, a picture's description. */
  name: string
  text: string
  /** Names the element, or the one that this text stands in. */
  ref: string | null
  /** The element, or the one around it, is made to be clicked. */
  isClickable: boolean
}

const CLICKABLE = ['link', 'button', 'menuitem', 'tab', 'checkbox', 'radio', 'switch', 'option']

const ELEMENT_LINE = /^([\w-]+)(?: ("(?:[^"\\]|\\.)*"))?((?: \[[^\]]*\])*)(?::(?: (.*))?)?$/
const REF = /\[ref=([^\]]+)\]/

/** Lines that aren't understood are left out, and so are addresses, which nobody reads on a page. */
export function pageElements(snapshot: string): PageElement[] {
  const elements: PageElement[] = []
  const ancestors: (Pick<PageElement, 'ref' | 'isClickable'> & { depth: number })[] = []
  for (const line of snapshot.split('\n')) {
    const [, indent, quoted, plain = ''] = /^(\s*)- (?:'((?:[^']|'')*)')?(.*)$/.exec(line) ?? []
    if (indent === undefined) continue
    const depth = indent.length
    while (ancestors.length && ancestors.at(-1)!.depth >= depth) ancestors.pop()
    const { ref: outerRef, isClickable: isInClickable } = ancestors.at(-1) ?? {
      ref: null,
      isClickable: false,
    }
    const placeholder = /^\/placeholder: (.*)$/.exec(plain)?.[1]
    if (placeholder) {
      elements.push({
        role: 'text',
        name: '',
        text: unquoted(placeholder),
        ref: outerRef,
        isClickable: isInClickable,
      })
    }
    const [, role, name, attributes = '', text] =
      ELEMENT_LINE.exec((quoted?.replaceAll("''", "'") ?? '') + plain) ?? []
    if (!role) continue
    const ref = REF.exec(attributes)?.[1] ?? outerRef
    const isClickable = isInClickable || CLICKABLE.includes(role) || attributes.includes('[cursor=pointer]')
    ancestors.push({ depth, ref, isClickable })
    elements.push({
      role,
      name: name ? unquoted(name) : '',
      text: text ? unquoted(text) : '',
      ref,
      isClickable,
    })
  }
  return elements
}

/** Texts with special characters stand in quotes. */
function unquoted(value: string): string {
  if (!value.startsWith('"')) return value
  const json = value.replace(/(\\\\)|\\x(..)/g, (all, _, code) => (code ? `\\u00${code}` : all))
  return textOf(jsonIn(json)) ?? value
}

/** What of a text counts when somebody looks for it. */
export const plainText = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase()

/**
 * The reference of what a person would click to get there. Whoever looks for "Pay" means "Pay", else "Pay now", and never
 * "Payments", nor a sentence with that word.
 */
export function refFor(snapshot: string, label: string): string | null {
  const text = plainText(label)
  if (!text) return null
  const word = new RegExp(`(?<![\\p{L}\\p{N}])${literally(text)}(?![\\p{L}\\p{N}])`, 'u')
  const elements = pageElements(snapshot).filter(({ ref }) => ref)
  const find = (matches: (said: string) => boolean, of = elements) =>
    of.find(({ name }) => matches(plainText(name))) ?? of.find(element => matches(plainText(element.text)))
  const isIt = (said: string) => said === text
  const clickable = elements.filter(({ isClickable }) => isClickable)
  const match = find(isIt, clickable) ?? find(said => word.test(said), clickable) ?? find(isIt)
  return match?.ref ?? null
}
