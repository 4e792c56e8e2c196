// Writes out what a `use` shows where another `use` names it: references to references multiply, and a kilobyte of them
// can keep a browser busy for hours.

import { everyElement, idsOf, MAX_DEPTH, type SvgElement, TooMuch, targetOf } from './tree'

/** In characters. */
const MAX_COPIED = 1_000_000
const PER_ELEMENT = 20

export function writeOutNestedUses(root: SvgElement): void {
  const ids = idsOf(root)
  const named = new Set([...everyElement(root)].filter(({ name }) => name === 'use').map(targetOf))
  let copied = 0

  function copy(element: SvgElement, inClipPath: boolean, depth: number): SvgElement {
    const { id: _, ...attributes } = element.attributes
    copied += Object.values(attributes).reduce((length, value) => length + value.length, PER_ELEMENT)
    if (copied > MAX_COPIED || depth > MAX_DEPTH) throw new TooMuch()
    if (element.name === 'use') return writtenOut({ ...element, attributes }, inClipPath, depth)
    const children = element.children.map(child =>
      typeof child === 'string' ? child : copy(child, element.name === 'clipPath', depth + 1),
    )
    return { name: element.name, attributes, children }
  }

  function writtenOut(use: SvgElement, inClipPath: boolean, depth: number): SvgElement {
    const { href: _, 'xlink:href': __, x = '', y = '', width, height, ...attributes } = use.attributes
    const target = ids.get(targetOf(use))
    if (!target) return { name: 'g', attributes, children: [] }
    const shown = copy(target, false, depth + 1)
    if (shown.name === 'symbol') shown.name = 'svg'
    if (shown.name === 'svg') Object.assign(shown.attributes, width && { width }, height && { height })
    const [right, down] = [x, y].map(length => Number.parseFloat(length) || 0)
    const move = right || down ? `translate(${right} ${down})` : ''
    // A clip path takes no groups.
    if (inClipPath) {
      const moved = moving(attributes.transform, move, shown.attributes.transform)
      return { ...shown, attributes: { ...attributes, ...shown.attributes, ...moved } }
    }
    return {
      name: 'g',
      attributes: { ...attributes, ...moving(attributes.transform, move) },
      children: [shown],
    }
  }

  function walk(element: SvgElement, isNamed: boolean): void {
    element.children = element.children.map(child => {
      if (typeof child === 'string') return child
      const within = isNamed || named.has(child.attributes.id ?? '')
      if (child.name === 'use' && within) return writtenOut(child, element.name === 'clipPath', 0)
      walk(child, within)
      return child
    })
  }
  walk(root, false)
}

function moving(...steps: (string | undefined)[]): { transform?: string } {
  const transform = steps.filter(Boolean).join(' ')
  return transform ? { transform } : {}
}
