// Writes a tree as text again.

import { everyElement, type SvgElement } from './tree'

export const SVG = 'http://www.w3.org/2000/svg'
export const XLINK = 'http://www.w3.org/1999/xlink'

export const escapeXml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

export function writeSvg(root: SvgElement): string {
  const usesXlink = everyElement(root).some(({ attributes }) => 'xlink:href' in attributes)
  const namespaces = { xmlns: SVG, ...(usesXlink && { 'xmlns:xlink': XLINK }) }
  return `${written({ ...root, attributes: { ...namespaces, ...root.attributes } })}\n`
}

function written({ name, attributes, children, rules = [] }: SvgElement): string {
  const inner = [
    ...children.map(child => (typeof child === 'string' ? escapeXml(child) : written(child))),
    escapeXml(rules.map(({ selector, declarations }) => `${selector}{${declarations}}`).join('\n')),
  ].join('')
  const tag = [
    name,
    ...Object.entries(attributes).map(([key, value]) => `${key}="${escapeXml(value)}"`),
  ].join(' ')
  return inner ? `<${tag}>${inner}</${name}>` : `<${tag}/>`
}
