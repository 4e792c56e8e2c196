// Writes the tree of a drawing as the text of an SVG.

import { everyElement, type SvgElement } from './tree'

export const SVG = 'http://www.w3.org/2000/svg'
export const XLINK = 'http://www.w3.org/1999/xlink'

/**
 * The ampersand has to go first. Replaced after the others, it would hit the entities they had
 * just written, and a less-than sign would end up as &amp;lt;.
 */
export const escapeXml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

export function writeSvg(root: SvgElement): string {
  // A prefix that isn't declared makes the text malformed XML, so one element with such an
  // attribute is enough to declare it.
  const usesXlink = everyElement(root).some(({ attributes }) => 'xlink:href' in attributes)
  const namespaces = { xmlns: SVG, ...(usesXlink && { 'xmlns:xlink': XLINK }) }
  // The root's own attributes come last, so they win over the namespaces added here.
  return `${elementText({ ...root, attributes: { ...namespaces, ...root.attributes } })}\n`
}

function elementText({ name, attributes, children, rules = [] }: SvgElement): string {
  const childTexts = children.map(child =>
    typeof child === 'string' ? escapeXml(child) : elementText(child),
  )
  const stylesheet = rules.map(({ selector, declarations }) => `${selector}{${declarations}}`).join('\n')
  // Rules are text as well: the > of a child selector becomes &gt;, which an XML parser turns
  // back.
  const inner = childTexts.join('') + escapeXml(stylesheet)
  const attributeTexts = Object.entries(attributes).map(([key, value]) => `${key}="${escapeXml(value)}"`)
  const tag = [name, ...attributeTexts].join(' ')
  return inner ? `<${tag}>${inner}</${name}>` : `<${tag}/>`
}
