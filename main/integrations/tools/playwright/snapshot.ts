// Reads the snapshot of a page, as Playwright's server writes it for agents. Each element has a line with its role, its name, its
// text, and the reference by which it can be clicked: `- button "Pay" [ref=e12]`.

import { jsonIn, textOf } from '../../../../common/json'
import { literally } from '../../../../common/texts'

interface PageElement {
  role: string
  /** What a screen reader says: the label of a button, the description of a picture. */
  name: string
  text: string
  /** The reference of the element, or of the nearest one around it that has a reference. */
  ref: string | null
  /** Whether the element, or one around it, is made to be clicked. */
  isClickable: boolean
}

const CLICKABLE = ['link', 'button', 'menuitem', 'tab', 'checkbox', 'radio', 'switch', 'option']

/** `heading "Orders" [level=1] [ref=e3]: Your orders` */
const ELEMENT_LINE = /^([\w-]+)(?: ("(?:[^"\\]|\\.)*"))?((?: \[[^\]]*\])*)(?::(?: (.*))?)?$/
const REF = /\[ref=([^\]]+)\]/

/** The elements of a page. Lines that aren't understood are left out, and so are addresses, since nobody reads them on a page. */
export function pageElements(snapshot: string): PageElement[] {
  const elements: PageElement[] = []
  const ancestors: (Pick<PageElement, 'ref' | 'isClickable'> & { depth: number })[] = []
  for (const yamlLine of snapshot.split('\n')) {
    // A line with special characters is in quotes, with each quote in it doubled: `- 'link "Today''s news" [ref=e4]'`
    const [, indent, quoted, plain = ''] = /^(\s*)- (?:'((?:[^']|'')*)')?(.*)$/.exec(yamlLine) ?? []
    if (indent === undefined) continue

    const depth = indent.length
    while (ancestors.length && ancestors.at(-1)!.depth >= depth) ancestors.pop()
    const { ref: outerRef, isClickable: isInClickable } = ancestors.at(-1) ?? {
      ref: null,
      isClickable: false,
    }

    // What stands in an empty field comes as a line of its own below that field: `- /placeholder: Search`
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

    const line = (quoted?.replaceAll("''", "'") ?? '') + plain
    const [, role, name, attributes = '', text] = ELEMENT_LINE.exec(line) ?? []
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

/** The text itself. Texts with special characters stand in quotes, almost as in JSON. */
function unquoted(value: string): string {
  if (!value.startsWith('"')) return value
  const json = value.replace(/(\\\\)|\\x(..)/g, (all, _, code) => (code ? `\\u00${code}` : all))
  return textOf(jsonIn(json)) ?? value
}

/** A text for comparing, without capitals and line breaks. */
export const plainText = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase()

/**
 * The reference of the element that a person would click when they are told the label. For "Pay" that is the button "Pay", or else
 * "Pay now". It is never "Payments", nor a sentence with that word.
 */
export function refFor(snapshot: string, label: string): string | null {
  const text = plainText(label)
  if (!text) return null
  const word = new RegExp(`(?<![\\p{L}\\p{N}])${literally(text)}(?![\\p{L}\\p{N}])`, 'u')
  const isLabel = (candidate: string) => candidate === text
  const hasLabel = (candidate: string) => word.test(candidate)

  const elements = pageElements(snapshot).filter(({ ref }) => ref)
  const clickable = elements.filter(({ isClickable }) => isClickable)
  const match =
    findByText(clickable, isLabel) ?? findByText(clickable, hasLabel) ?? findByText(elements, isLabel)
  return match?.ref ?? null
}

/** The first element whose name fits, or else the first whose text does. */
function findByText(elements: readonly PageElement[], fits: (text: string) => boolean) {
  return (
    elements.find(({ name }) => fits(plainText(name))) ?? elements.find(({ text }) => fits(plainText(text)))
  )
}
