// Cleans the styles of a drawing: only known properties stay, and nothing that could load something from elsewhere.

import { FUNCTIONS, PROPERTIES } from './vocabulary'

export interface StyleRule {
  selector: string
  /**
   * For each of its selectors, what an element must have for the rule to apply: ".cls-1", "#logo", "path" or "*". It tells quickly which elements
   * the rule may mean.
   */
  marks: string[]
  declarations: string
}

/** Takes out references that lead out of the drawing. Null: the value can't be trusted at all. */
export function cleanValue(value: string): string | null {
  const localValue = value.replace(/url\(\s*["']?([^"')]*)["']?\s*\)?/gi, (_, target: string) =>
    /^#[^\s\\<>(]+$/.test(target.trim()) ? `url(${target.trim()})` : 'none',
  )
  const hasOpenQuote = isOpen(localValue, '"') || isOpen(localValue, "'")
  if (/[@\\{}<>;]/.test(localValue) || hasOpenQuote) return null
  for (const [, name = ''] of localValue.matchAll(/(?<![\w-])([\w-]+)\s*\(/g)) {
    if (name !== 'url' && !FUNCTIONS.has(name.toLowerCase())) return null
  }
  return localValue
}

/** Whether the last of these quotes isn't closed. */
const isOpen = (text: string, quote: string) => text.split(quote).length % 2 === 0

const withoutComments = (css: string): string => css.replace(/\/\*.*?(?:\*\/|$)/gs, ' ')

/** Gives the declarations that can stay, as "fill:red;stroke:none". */
export function cleanDeclarations(css: string): string {
  return withoutComments(css)
    .split(';')
    .flatMap(declaration => {
      const colon = declaration.indexOf(':')
      const name = declaration.slice(0, colon).trim().toLowerCase()
      // Some drawing programs write the color of the ground as "background".
      const property = name === 'background' ? 'background-color' : name
      const value =
        colon > 0 && PROPERTIES.has(property) ? cleanValue(declaration.slice(colon + 1).trim()) : null
      return value ? `${property}:${value}` : []
    })
    .join(';')
}

/** Takes clean declarations apart. In others, a value could have a semicolon. */
export const declarationsIn = (css: string): [property: string, value: string][] =>
  css.split(';').flatMap(declaration => {
    const colon = declaration.indexOf(':')
    return colon > 0 ? [[declaration.slice(0, colon), declaration.slice(colon + 1)]] : []
  })

/** Gives the rules with plain selectors. What begins with "@", as "@import" or "@media", is left out with its whole block. */
export function cleanStylesheet(css: string): StyleRule[] {
  const text = withoutComments(css).replace(/<!--|-->/g, ' ')
  const rules: StyleRule[] = []
  let position = 0
  for (let open = text.indexOf('{'); open >= 0; open = text.indexOf('{', position)) {
    const before = text.slice(position, open)
    const selector = before.slice(before.lastIndexOf(';') + 1).trim()
    const end = blockEnd(text, open)
    position = end + 1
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

/** Where the block ends that begins with the brace at `open`. */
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

/** What an element must have for the selector to mean it: ".cls-1" in "g > path.cls-1". */
function markOf(selector: string): string {
  const last = selector.split(/[\s>+~]+/).findLast(Boolean)
  return last?.match(/[.#]?[^.#*]+/g)?.at(-1) ?? '*'
}
