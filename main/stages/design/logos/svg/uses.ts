// Replaces each `use` that is within the target of another one by a copy of what it shows. References to references multiply, and a
// kilobyte of them can keep a browser busy for hours; written out, they are as long as they are heavy.

import { everyElement, idsOf, MAX_DEPTH, type SvgElement, TooMuch, targetOf } from './tree'

/** In characters. */
const MAX_COPIED = 1_000_000
/** What an element counts for beside its attributes. */
const CHARACTERS_PER_ELEMENT = 20

/** Changes the tree. Throws `TooMuch` when the copies would be too long. */
export function writeOutNestedUses(root: SvgElement): void {
  const ids = idsOf(root)
  const referencedIds = new Set([...everyElement(root)].filter(({ name }) => name === 'use').map(targetOf))
  let copiedCharacters = 0

  function copyOf(element: SvgElement, parentName: string, depth: number): SvgElement {
    const { id: _, ...attributes } = element.attributes
    const values = Object.values(attributes)
    copiedCharacters += values.reduce((length, value) => length + value.length, CHARACTERS_PER_ELEMENT)
    if (copiedCharacters > MAX_COPIED || depth > MAX_DEPTH) throw new TooMuch()
    if (element.name === 'use') return writtenOut({ ...element, attributes }, parentName, depth)
    const children = element.children.map(child =>
      typeof child === 'string' ? child : copyOf(child, element.name, depth + 1),
    )
    return { name: element.name, attributes, children }
  }

  /** What a `use` shows, at the place where it shows it. */
  function writtenOut(use: SvgElement, parentName: string, depth: number): SvgElement {
    const { href: _, 'xlink:href': __, x = '', y = '', width, height, ...attributes } = use.attributes
    const target = ids.get(targetOf(use))
    if (!target) return { name: 'g', attributes, children: [] }

    const copy = copyOf(target, 'g', depth + 1)
    if (copy.name === 'symbol') copy.name = 'svg'
    if (copy.name === 'svg') {
      if (width) copy.attributes.width = width
      if (height) copy.attributes.height = height
    }

    const right = Number.parseFloat(x) || 0
    const down = Number.parseFloat(y) || 0
    const move = right || down ? `translate(${right} ${down})` : ''
    // There may be no groups in a clip path, so the copy itself gets the attributes of the `use`.
    if (parentName === 'clipPath') {
      const transform = transformOf(attributes.transform, move, copy.attributes.transform)
      return { ...copy, attributes: { ...attributes, ...copy.attributes, ...transform } }
    }
    return {
      name: 'g',
      attributes: { ...attributes, ...transformOf(attributes.transform, move) },
      children: [copy],
    }
  }

  function replaceWithin(element: SvgElement, { isReferenced }: { isReferenced: boolean }): void {
    element.children = element.children.map(child => {
      if (typeof child === 'string') return child
      const isChildReferenced = isReferenced || referencedIds.has(child.attributes.id ?? '')
      if (child.name === 'use' && isChildReferenced) return writtenOut(child, element.name, 0)
      replaceWithin(child, { isReferenced: isChildReferenced })
      return child
    })
  }
  replaceWithin(root, { isReferenced: false })
}

/** The attribute that does all of the steps. None when there is nothing to do. */
function transformOf(...steps: (string | undefined)[]): { transform?: string } {
  const transform = steps.filter(Boolean).join(' ')
  return transform ? { transform } : {}
}
