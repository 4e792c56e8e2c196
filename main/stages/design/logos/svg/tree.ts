// A drawing as a tree.

import type { StyleRule } from './styles'

export interface SvgElement {
  name: string
  attributes: Record<string, string>
  children: (SvgElement | string)[]
  /** What a stylesheet has in place of children. */
  rules?: StyleRule[]
}

export interface SvgTree {
  root: SvgElement
  /** The rules of all stylesheets in the drawing. */
  rules: StyleRule[]
}

/** Drawing programs stay far below. */
export const MAX_DEPTH = 250

/** A browser would take too long for the drawing. */
export class TooMuch extends Error {}

export const elementsOf = ({ children }: SvgElement): SvgElement[] =>
  children.filter(child => typeof child !== 'string')

export function everyElement(root: SvgElement): SvgElement[] {
  return elementsWithin(root, elementsOf)
}

/** Whose colors are seen: in a mask they say how much is let through, in a clip path nothing. */
export function paintedElements(root: SvgElement): SvgElement[] {
  return elementsWithin(root, element =>
    elementsOf(element).filter(({ name }) => name !== 'mask' && name !== 'clipPath'),
  )
}

function elementsWithin(root: SvgElement, childrenOf: typeof elementsOf): SvgElement[] {
  const all = [root]
  // The list grows meanwhile.
  for (const element of all) {
    for (const child of childrenOf(element)) all.push(child)
  }
  return all
}

export function idsOf(root: SvgElement): Map<string, SvgElement> {
  const ids = new Map<string, SvgElement>()
  for (const element of everyElement(root)) {
    const { id } = element.attributes
    if (id && !ids.has(id)) ids.set(id, element)
  }
  return ids
}

/** The id that a `use` names. */
export const targetOf = ({ attributes }: SvgElement): string =>
  (attributes.href ?? attributes['xlink:href'] ?? '').slice(1)
