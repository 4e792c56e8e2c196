// Cleans what styles a drawing: known properties, and nothing that could load from elsewhere.

import { FUNCTIONS, PROPERTIES } from './vocabulary'

export interface StyleRule {
  selector: string
  /** What its elements have at least: ".cls-1", "#logo", "path" or "*", one for each of its selectors. */
  marks: string[]
  declarations: string
}

/** References may only lead to parts of the drawing itself. Null when the value can't be trusted. */
export function cleanValue(value: string): string | null {
  const local = value.replace(/url\(\s*["']?([^"')]*)["']?\s*\)?/gi, (_, target: string) =>
    /^#[^\s\\<>(]+$/.test(target.trim()) ? `url(${target.trim()})` : 'none',
  )
  if (/[@\\{}<>;]/.test(local) || isOpen(local, '"') || isOpen(local, "'")) return null
  for (const [, name = ''] of local.matchAll(/(?<![\w-])([\w-]+)\s*\(/g)) {
    if (name !== 'url' && !FUNCTIONS.has(name.toLowerCase())) return null
  }
  return local
}

const isOpen = (text: string, quote: string) => text.split(quote).length % 2 === 0

const withoutComments = (css: string): string => css.replace(/\/\*.*?(?:\*\/|$)/gs, ' ')

/** "fill:red;stroke:none" */
export function cleanDeclarations(css: string): string {
  return withoutComments(css)
    .split(';')
    .flatMap(declaration => {
      const colon = declaration.indexOf(':')
      const name = declaration.slice(0, colon).trim().toLowerCase()
      // Some programs write a plain ground in the short form.
      const property = name === 'background' ? 'background-color' : name
      const value =
        colon > 0 && PROPERTIES.has(property) ? cleanValue(declaration.slice(colon + 1).trim()) : null
      return value ? `${property}:${value}` : []
    })
    .join(';')
}

/** Only for clean styles: no value has a semicolon. */
export const declarationsIn = (css: string): [property: string, value: string][] =>
  css.split(';').flatMap(declaration => {
    const colon = declaration.indexOf(':')
    return colon > 0 ? [[declaration.slice(0, colon), declaration.slice(colon + 1)]] : []
  })

/** Rules of plain selectors. What begins with "@" is left out, with its whole block. */
export function cleanStylesheet(css: string): StyleRule[] {
  const text = withoutComments(css).replace(/<!--|-->/g, ' ')
  const rules: StyleRule[] = []
  let at = 0
  for (let open = text.indexOf('{'); open >= 0; open = text.indexOf('{', at)) {
    const before = text.slice(at, open)
    const selector = before.slice(before.lastIndexOf(';') + 1).trim()
    const end = blockEnd(text, open)
    at = end + 1
    const block = text.slice(open + 1, end)
    if (!/^[\p{L}\p{N}\s.#,*>+~_-]+$/u.test(selector) || block.includes('{')) continue
    const declarations = cleanDeclarations(block)
    if (!declarations) continue
    rules.push({
      selector: selector.replace(/\s+/g, ' '),
      marks: selector.split(',').map(markOf),
      declarations,
    })
  }
  return rules
}

function blockEnd(text: string, open: number): number {
  const braces = /[{}]/g
  braces.lastIndex = open
  let depth = 0
  for (let brace = braces.exec(text); brace; brace = braces.exec(text)) {
    depth += brace[0] === '{' ? 1 : -1
    if (!depth) return brace.index
  }
  return text.length
}

/** In "g > path.cls-1", the mark is ".cls-1": without it, no element is meant. */
function markOf(selector: string): string {
  const last = selector.split(/[\s>+~]+/).findLast(Boolean)
  return last?.match(/[.#]?[^.#*]+/g)?.at(-1) ?? '*'
}
