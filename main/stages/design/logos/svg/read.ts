// Reads the text of a drawing into a tree of what is known and harmless.

import { SaxesParser } from 'saxes'
import { cleanDeclarations, cleanStylesheet, cleanValue, type StyleRule } from './styles'
import { MAX_DEPTH, type SvgElement, type SvgTree } from './tree'
import { ATTRIBUTES, ELEMENTS, PROPERTIES, TEXTS } from './vocabulary'
import { SVG, XLINK } from './write'

const XML = 'http://www.w3.org/XML/1998/namespace'

const MAX_FROM_ENTITIES = 1_000_000

const PICTURE = /^data:image\/(?:png|jpe?g|gif|webp);base64,[a-z\d+/=\s]+$/i

/** Null for what isn't XML, or no drawing. */
export function readSvg(text: string): SvgTree | null {
  const parser = new SaxesParser({
    xmlns: true,
    position: false,
    // Some programs forget to declare what they use.
    resolvePrefix: (prefix: string) => {
      if (prefix === 'xlink') return XLINK
      if (prefix) return `unknown:${prefix}`
      return undefined
    },
  })
  const rules: StyleRule[] = []
  const open: SvgElement[] = []
  let root: SvgElement | null = null
  /** How many elements are open within one that is left out, itself included. */
  let left = 0

  parser.on('doctype', doctype => addEntities(parser.ENTITIES, doctype))
  parser.on('opentag', tag => {
    const parent = open.at(-1)
    // The parser looks through all open elements for each prefix.
    if (open.length + left > MAX_DEPTH) throw new Error('Too deep.')
    const name = root ? tag.local : tag.local.toLowerCase()
    const known = tag.uri === SVG || !tag.uri
    if (!root && !(known && name === 'svg')) throw new Error('Not a drawing.')
    // A link shows what is in it.
    const written = name === 'a' ? (parent && TEXTS.has(parent.name) ? 'tspan' : 'g') : name
    if (left || !known || !ELEMENTS.has(written) || (parent && isText(parent))) {
      left++
      return
    }
    const element: SvgElement = { name: written, attributes: {}, children: [] }
    for (const { uri, local, value } of Object.values(tag.attributes)) {
      const attribute = cleanAttribute(written, uri, local, value)
      if (attribute) element.attributes[attribute[0]] = attribute[1]
    }
    root ??= element
    parent?.children.push(element)
    open.push(element)
  })
  parser.on('closetag', () => {
    if (left) {
      left--
      return
    }
    const element = open.pop()
    const parent = open.at(-1)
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
    const element = open.at(-1)
    if (!element || left) return
    if (TEXTS.has(element.name)) element.children.push(content)
    else if (!content.trim() && typeof element.children.at(-1) !== 'string') element.children.push(content)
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

/** Within these, a browser would read elements as HTML or not at all. */
const isText = ({ name }: SvgElement) => name === 'title' || name === 'desc' || name === 'style'

/** What is left of a reference that led elsewhere, and styles that don't apply. */
function isEmpty({ name, attributes, rules }: SvgElement): boolean {
  if (name === 'style') return !rules?.length || !/^(?:text\/css)?$/i.test(attributes.type ?? '')
  return (name === 'use' || name === 'image') && !attributes.href && !attributes['xlink:href']
}

function cleanAttribute(element: string, uri: string, name: string, value: string): [string, string] | null {
  if (name === 'href' && (!uri || uri === XLINK)) {
    const target = value.trim()
    const fits = element === 'image' ? PICTURE.test(target) : /^#[^\s]+$/.test(target)
    return fits ? [uri ? 'xlink:href' : 'href', target.replace(/\s+/g, '')] : null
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

/** Older drawing programs keep namespaces in them. One that stands for others, or for elements, isn't resolved. */
function addEntities(entities: Record<string, string>, doctype: string): void {
  let length = 0
  const plain = /<!ENTITY\s+([\w.-]+)\s+(?:"([^"&%<]*)"|'([^'&%<]*)')\s*>/g
  for (const [, name = '', quoted, single = ''] of doctype.matchAll(plain)) {
    const value = quoted ?? single
    if (name in entities) continue
    Object.defineProperty(entities, name, {
      get() {
        length += value.length
        if (length > MAX_FROM_ENTITIES) throw new Error('Too long.')
        return value
      },
    })
  }
}
