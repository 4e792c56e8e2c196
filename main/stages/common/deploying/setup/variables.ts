// Reads variables as people write them: as lines "NAME=value". They stand in the setup's dialog, in messages to an
// agent, and in the example file of a repository.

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

/** Whether a container can be given the value. */
export const isOneLine = (value: string): boolean => !/[\r\n\0]/.test(value)

/** Reads a line that is neither empty nor a comment. */
export function parseVariable(line: string): { name: string; value: string } {
  const equals = line.indexOf('=')
  const end = equals < 0 ? line.length : equals
  const name = line
    .slice(0, end)
    .trim()
    .replace(/^export\s+/, '')
  const valuePart = line.slice(end + 1)
  const quoted = /^\s*(["'])(.*?)\1\s*(?:#.*)?$/s.exec(valuePart)?.[2]
  const withoutComment = valuePart.replace(/\s+#.*$/s, '').trim()
  return { name, value: quoted ?? withoutComment }
}

/**
 * Whether an error may quote what stands before "=". Otherwise it could be a key or an address that was pasted in the
 * wrong place.
 */
const looksLikeName = (line: string): boolean => /^[\w .-]+=\s*[^\s=]/.test(line)

/** The lines that are neither blank nor comments, with their numbers in the text. */
export function* linesOf(text: string): Generator<[line: string, number: number]> {
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    const content = line.trim()
    if (content && !content.startsWith('#')) yield [content, index + 1]
  }
}

/** Reads variables from a text. When a line is wrong, the error names the line and never quotes a value. */
export function parseEnv(text: string): Record<string, string> {
  const variables = new Map<string, string>()
  for (const [line, number] of linesOf(text)) {
    const { name, value } = parseVariable(line)
    if (!isVariableName(name)) {
      const problem = looksLikeName(line)
        ? `“${name.slice(0, LONGEST_NAME_SHOWN)}” isn’t a valid name`
        : 'this isn’t NAME=value'
      throw new SetupError(`Variables, line ${number}: ${problem}.`)
    }
    if (!isOneLine(value)) throw new SetupError(`Variables, line ${number}: values must fit on one line.`)
    variables.set(name, value)
  }
  return checkCount(Object.fromEntries(variables))
}

/** Refuses too many variables, and answers them otherwise. */
export function checkCount(variables: Record<string, string>): Record<string, string> {
  if (Object.keys(variables).length > MOST_VARIABLES) {
    throw new SetupError(`Up to ${MOST_VARIABLES} variables.`)
  }
  return variables
}

// ── Variables in a message to an agent ───────────────────────────────────────────────────────────────────────────

export interface Message {
  /** The message with a mask in place of each value. */
  text: string
  /** Variables that can be saved at once. */
  variables: Record<string, string>
  /**
   * Names of variables that are set already and stand between other text. They aren't saved: the user may have pasted a
   * log, and would lose a password to "DATABASE_URL=undefined".
   */
  offered: string[]
}

/**
 * Takes variables out of a message, so that the agent never gets their values. `current` are those that are set
 * already. Throws when a value continues in the next lines: those would stay in the text.
 */
export function takeVariables(
  text: string,
  current: Readonly<Record<string, string>>,
  mask: string,
): Message {
  const lines = text.split(/\r?\n/)
  const pairs = lines.map(line => /^\s*(?:export\s+)?([A-Z_][A-Z\d_]*)\s*=\s*(\S.*?)\s*$/.exec(line))
  for (const [index, pair] of pairs.entries()) {
    if (pair && continuesBelow(pair[2]!, lines.slice(index + 1))) {
      throw new SetupError(`${pair[1]}: values must fit on one line.`)
    }
  }

  const hasOnlyVariables = pairs.every((pair, index) => pair || !lines[index]!.trim())
  const variables: Record<string, string> = {}
  const offered = new Set<string>()
  for (const [, name = '', typedValue = ''] of pairs.filter(pair => pair !== null)) {
    const value = /^(["'])(.*)\1$/.exec(typedValue)?.[2] ?? typedValue
    if (!hasOnlyVariables && Object.hasOwn(current, name)) offered.add(name)
    else if (isOneLine(value)) variables[name] = value
  }

  const maskedLines = lines.map((line, index) => (pairs[index] ? `${pairs[index][1]}=${mask}` : line))
  return { text: maskedLines.join('\n'), variables, offered: [...offered] }
}

/** Whether the value goes on in the next lines: it is a key, or its closing quote stands there. */
function continuesBelow(value: string, nextLines: readonly string[]): boolean {
  if (/^["']?-----BEGIN /.test(value)) return !value.includes('-----END ')
  const quote = /^["']/.exec(value)?.[0]
  const isOpen = quote !== undefined && !value.includes(quote, 1)
  return isOpen && nextLines.some(line => line.trimEnd().endsWith(quote))
}

// ── The repository's example ─────────────────────────────────────────────────────────────────────────────────────

/** The repository's example of its variables. Null: it has none. */
export async function readEnvExample(
  folder: string,
): Promise<{ file: string; text: string; keys: string[] } | null> {
  for (const file of EXAMPLE_FILES) {
    const text = await readInside(folder, file)
    const example = text && cleanExample(text.slice(0, LONGEST_EXAMPLE))
    if (example) return { file, ...example }
  }
  return null
}

/**
 * The example in a form that could be saved as it stands, with its comments and the names of its variables. Null: it
 * names none.
 */
function cleanExample(text: string): { text: string; keys: string[] } | null {
  const keys = new Set<string>()
  const cleanLines: string[] = []
  for (const line of text.split(/\r?\n/).map(each => each.trim())) {
    // Of several blank lines in a row, one is kept.
    if (line.startsWith('#') || (!line && cleanLines.at(-1))) cleanLines.push(line)
    if (!line || line.startsWith('#')) continue
    const { name, value } = parseVariable(line)
    if (!isVariableName(name) || keys.has(name) || !isOneLine(value)) continue
    if (keys.size === MOST_VARIABLES) break
    keys.add(name)
    cleanLines.push(`${name}=${quoteValue(value)}`)
  }
  return keys.size ? { text: cleanLines.join('\n').trimEnd(), keys: [...keys] } : null
}

/** Puts quotes around a value that would otherwise be read as another one. */
function quoteValue(value: string): string {
  if (!/\s#|^\s|\s$|^["']/.test(value)) return value
  return value.includes('"') ? `'${value}'` : `"${value}"`
}
