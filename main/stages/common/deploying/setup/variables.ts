// Variables as people write them: lines "NAME=value", in the setup's dialog, in a message and in a repository's example file.

import { SetupError } from '../../../../deploy/compose/ports'
import { readInside } from '../../../../git'

export const MOST_VARIABLES = 200
const LONGEST_NAME_SHOWN = 40
const LONGEST_EXAMPLE = 65_536

export const EXAMPLE_FILES = [
  '.env.example',
  '.env.sample',
  '.env.template',
  '.env.dist',
  'env.example',
  'example.env',
]

export const isVariableName = (name: string): boolean => /^[A-Za-z_]\w*$/.test(name)

/** What a container can be given. */
export const isOneLine = (value: string): boolean => !/[\r\n\0]/.test(value)

/** Reads a line that is neither empty nor a comment. */
export function parseVariable(line: string): { name: string; value: string } {
  const equals = line.indexOf('=')
  const end = equals < 0 ? line.length : equals
  const name = line
    .slice(0, end)
    .trim()
    .replace(/^export\s+/, '')
  const written = line.slice(end + 1)
  const quoted = /^\s*(["'])(.*?)\1\s*(?:#.*)?$/s.exec(written)?.[2]
  return { name, value: quoted ?? written.replace(/\s+#.*$/s, '').trim() }
}

/** A key or an address that was pasted in the wrong place must not stand in an error. */
const looksLikeName = (line: string): boolean => /^[\w .-]+=\s*[^\s=]/.test(line)

/** Blank lines and comments are counted. */
export function* linesOf(text: string): Generator<[line: string, number: number]> {
  for (const [at, line] of text.split(/\r?\n/).entries()) {
    const content = line.trim()
    if (content && !content.startsWith('#')) yield [content, at + 1]
  }
}

/** Throws a sentence that names the line and never quotes a value. */
export function parseEnv(text: string): Record<string, string> {
  const variables = new Map<string, string>()
  for (const [line, number] of linesOf(text)) {
    const { name, value } = parseVariable(line)
    if (!isVariableName(name)) {
      const what = looksLikeName(line)
        ? `“${name.slice(0, LONGEST_NAME_SHOWN)}” isn’t a valid name`
        : 'this isn’t NAME=value'
      throw new SetupError(`Variables, line ${number}: ${what}.`)
    }
    if (!isOneLine(value)) throw new SetupError(`Variables, line ${number}: values must fit on one line.`)
    variables.set(name, value)
  }
  return limited(Object.fromEntries(variables))
}

export function limited(variables: Record<string, string>): Record<string, string> {
  if (Object.keys(variables).length > MOST_VARIABLES) {
    throw new SetupError(`Up to ${MOST_VARIABLES} variables.`)
  }
  return variables
}

// ── In what people write to an agent ─────────────────────────────────────────────────────────────────────────────

export interface Message {
  /** Without any value. */
  text: string
  /** To be saved. */
  variables: Record<string, string>
  /** Set already: whoever has pasted a log doesn't want to lose a password for "DATABASE_URL=undefined". */
  offered: string[]
}

/** Throws when a value goes on in the next lines: they would be taken for words. */
export function takeVariables(text: string, set: Readonly<Record<string, string>>, mask: string): Message {
  const lines = text.split(/\r?\n/)
  const pairs = lines.map(line => /^\s*(?:export\s+)?([A-Z_][A-Z\d_]*)\s*=\s*(\S.*?)\s*$/.exec(line))
  for (const [at, pair] of pairs.entries()) {
    if (pair && goesOn(pair[2]!, lines.slice(at + 1))) {
      throw new SetupError(`${pair[1]}: values must fit on one line.`)
    }
  }
  const isList = pairs.every((pair, at) => pair || !lines[at]!.trim())
  const variables: Record<string, string> = {}
  const offered = new Set<string>()
  for (const [, name = '', written = ''] of pairs.filter(pair => pair !== null)) {
    const value = /^(["'])(.*)\1$/.exec(written)?.[2] ?? written
    if (!isList && Object.hasOwn(set, name)) offered.add(name)
    else if (isOneLine(value)) variables[name] = value
  }
  const shown = lines.map((line, at) => (pairs[at] ? `${pairs[at][1]}=${mask}` : line))
  return { text: shown.join('\n'), variables, offered: [...offered] }
}

function goesOn(written: string, next: readonly string[]): boolean {
  if (/^["']?-----BEGIN /.test(written)) return !written.includes('-----END ')
  const quote = /^["']/.exec(written)?.[0]
  const isOpen = quote !== undefined && !written.includes(quote, 1)
  return isOpen && next.some(line => line.trimEnd().endsWith(quote))
}

// ── The repository's example ─────────────────────────────────────────────────────────────────────────────────────

/** The repository's example of its variables. Null: it has none. */
export async function readEnvExample(
  folder: string,
): Promise<{ file: string; text: string; keys: string[] } | null> {
  for (const file of EXAMPLE_FILES) {
    const text = await readInside(folder, file)
    const example = text && readable(text.slice(0, LONGEST_EXAMPLE))
    if (example) return { file, ...example }
  }
  return null
}

/** Without the lines that couldn't be saved as they stand. Null: it names no variable. */
function readable(text: string): { text: string; keys: string[] } | null {
  const keys = new Set<string>()
  const kept: string[] = []
  for (const line of text.split(/\r?\n/).map(each => each.trim())) {
    if (line.startsWith('#') || (!line && kept.at(-1))) kept.push(line)
    if (!line || line.startsWith('#')) continue
    const { name, value } = parseVariable(line)
    if (!isVariableName(name) || keys.has(name) || !isOneLine(value)) continue
    if (keys.size === MOST_VARIABLES) break
    keys.add(name)
    kept.push(`${name}=${quoteValue(value)}`)
  }
  return keys.size ? { text: kept.join('\n').trimEnd(), keys: [...keys] } : null
}

/** As it must stand in a line so that it is read as it is. */
function quoteValue(value: string): string {
  if (!/\s#|^\s|\s$|^["']/.test(value)) return value
  return value.includes('"') ? `'${value}'` : `"${value}"`
}
