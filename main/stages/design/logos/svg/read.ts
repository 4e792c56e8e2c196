// Reads the text of an SVG into a tree. Only elements and attributes that are known to be harmless get into it.

import { SaxesParser } from 'saxes'
import { cleanDeclarations, cleanStylesheet, cleanValue, type StyleRule } from './styles'
import { MAX_DEPTH, type SvgElement, type SvgTree } from './tree'
import { ATTRIBUTES, ELEMENTS, PROPERTIES, TEXTS } from './vocabulary'
import { SVG, XLINK } from './write'

const XML = 'http://www.w3.org/XML/1998/namespace'

/** In characters. */
const MAX_FROM_ENTITIES = 1_000_000

const PICTURE_ADDRESS = /^data:image\/(?:png|jpe?g|gif|webp);base64,[a-z\d+/=\s]+$/i

/** Null: the text isn't XML, or no drawing. */
export function readSvg(text: string): SvgTree | null {
  const parser = new SaxesParser({
    xmlns: true,
    position: false,
    // Some drawing programs forget to declare the namespaces that they use.
    resolvePrefix: (prefix: string) => {
      if (prefix === 'xlink') return XLINK
      if (prefix) return `unknown:${prefix}`
      return undefined
    },
  })
  const rules: StyleRule[] = []
  const openElements: SvgElement[] = []
  let root: SvgElement | null = null
  /** How deep the parser is within an element that is left out. 0: it is in none. */
  let leftOutDepth = 0

  parser.on('doctype', doctype => addEntities(parser.ENTITIES, doctype))
  parser.on('opentag', tag => {
    const parent = openElements.at(-1)
    // For each prefix, the parser looks through all open elements: deep ones would take it hours.
    if (openElements.length + leftOutDepth > MAX_DEPTH) throw new Error('Too deep.')
    const name = root ? tag.local : tag.local.toLowerCase()
    const isSvgElement = tag.uri === SVG || !tag.uri
    if (!root && !(isSvgElement && name === 'svg')) throw new Error('Not a drawing.')
    const keptName = name === 'a' ? replacementOfLink(parent) : name
    if (leftOutDepth || !isSvgElement || !ELEMENTS.has(keptName) || (parent && isText(parent))) {
      leftOutDepth++
      return
    }
    const element: SvgElement = { name: keptName, attributes: {}, children: [] }
    for (const { uri, local, value } of Object.values(tag.attributes)) {
      const attribute = cleanAttribute(keptName, uri, local, value)
      if (attribute) element.attributes[attribute[0]] = attribute[1]
    }
    root ??= element
    parent?.children.push(element)
    openElements.push(element)
  })
  parser.on('closetag', () => {
    if (leftOutDepth) {
      leftOutDepth--
      return
    }
    const element = openElements.pop()
    const parent = openElements.at(-1)
    if (!element || !parent) return
    if (element.name === 'style') {
      element.rules = cleanStylesheet(element.children.join(''))
      element.children = []
    }
    if (isEmpty(element)) {
      parent.children.pop()
    } else {
      for (const rule of element.rules ?? []) rules.push(rule)
    }
  })
  const addText = (content: string) => {
    const element = openElements.at(-1)
    if (!element || leftOutDepth) return
    // Elsewhere than in texts, only the white space between two elements is kept.
    const isFirstSpace = !content.trim() && typeof element.children.at(-1) !== 'string'
    if (TEXTS.has(element.name) || isFirstSpace) element.children.push(content)
  }
  parser.on('text', addText)
  parser.on('cdata', addText)

  try {
    parser.write(text.trim()).close()
  } catch {
    return null
  }
  return root && { root, rules }
}

/** A link leads out of the drawing. What it shows stays, in an element that does nothing else. */
const replacementOfLink = (parent: SvgElement | undefined): string =>
  parent && TEXTS.has(parent.name) ? 'tspan' : 'g'

/** Whether the element holds text alone. Elements within it, a browser would read as HTML, or not at all. */
const isText = ({ name }: SvgElement) => name === 'title' || name === 'desc' || name === 'style'

/** Whether nothing useful is left of the element after it was cleaned: no rules of a stylesheet, or no target of a reference. */
function isEmpty({ name, attributes, rules }: SvgElement): boolean {
  if (name === 'style') return !rules?.length || !/^(?:text\/css)?$/i.test(attributes.type ?? '')
  return (name === 'use' || name === 'image') && !attributes.href && !attributes['xlink:href']
}

/** Gives the attribute's name and value. Null: it is left out. */
function cleanAttribute(element: string, uri: string, name: string, value: string): [string, string] | null {
  if (name === 'href' && (!uri || uri === XLINK)) {
    const target = value.trim()
    const isHarmless = element === 'image' ? PICTURE_ADDRESS.test(target) : /^#[^\s]+$/.test(target)
    return isHarmless ? [uri ? 'xlink:href' : 'href', target.replace(/\s+/g, '')] : null
  }
  if (uri === XML && name === 'space') return ['xml:space', value]
  if (uri) return null
  if (name === 'style') {
    const declarations = cleanDeclarations(value)
    return declarations ? [name, declarations] : null
  }
  if (PROPERTIES.has(name)) {
    const clean = cleanValue(value)
    return clean === null ? null : [name, clean]
  }
  return ATTRIBUTES.has(name) ? [name, value] : null
}

/**
 * Has the parser resolve the document's own entities: older drawing programs keep namespaces in them. Entities that stand for others, or for
 * elements, aren't resolved, and neither are too many: a short text could grow without end.
 */
function addEntities(entities: Record<string, string>, doctype: string): void {
  let resolvedLength = 0
  const plainEntity = /<!ENTITY\s+([\w.-]+)\s+(?:"([^"&%<]*)"|'([^'&%<]*)')\s*>/g
  for (const [, name = '', quoted, single = ''] of doctype.matchAll(plainEntity)) {
    const value = quoted ?? single
    if (name in entities) continue
    Object.defineProperty(entities, name, {
      get() {
        resolvedLength += value.length
        if (resolvedLength > MAX_FROM_ENTITIES) throw new Error('Too long.')
        return value
      },
    })
  }
}
