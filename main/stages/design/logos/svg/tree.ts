// The tree of a drawing's elements, and ways through it.

import type { StyleRule } from './styles'

export interface SvgElement {
  name: string
  attributes: Record<string, string>
  children: (SvgElement | string)[]
  /** The rules of a stylesheet, which has no children. */
  rules?: StyleRule[]
}

export interface SvgTree {
  root: SvgElement
  /** The rules of all stylesheets in the drawing. */
  rules: StyleRule[]
}

/** How many elements may be within each other. Drawing programs stay far below that. */
export const MAX_DEPTH = 250

/** Thrown for a drawing that would keep a browser busy for too long. */
export class TooMuch extends Error {}

export const elementsOf = ({ children }: SvgElement): SvgElement[] =>
  children.filter(child => typeof child !== 'string')

export function everyElement(root: SvgElement): SvgElement[] {
  return elementsWithin(root, elementsOf)
}

/** The elements whose colors are seen. In a mask, colors only say how much is let through, and in a clip path they say nothing. */
export function paintedElements(root: SvgElement): SvgElement[] {
  return elementsWithin(root, element =>
    elementsOf(element).filter(({ name }) => name !== 'mask' && name !== 'clipPath'),
  )
}

function elementsWithin(root: SvgElement, childrenOf: typeof elementsOf): SvgElement[] {
  const elements = [root]
  // The loop also gets to the elements that it adds itself.
  for (const element of elements) {
    for (const child of childrenOf(element)) elements.push(child)
  }
  return elements
}

export function idsOf(root: SvgElement): Map<string, SvgElement> {
  const ids = new Map<string, SvgElement>()
  for (const element of everyElement(root)) {
    const { id } = element.attributes
    if (id && !ids.has(id)) ids.set(id, element)
  }
  return ids
}

/** The id of the element that a `use` or a gradient refers to. */
export const targetOf = ({ attributes }: SvgElement): string =>
  (attributes.href ?? attributes['xlink:href'] ?? '').slice(1)
