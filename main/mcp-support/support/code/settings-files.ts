// In a settings file, a value behind a secret's name is one, however short or ordinary it is. In code it is mostly a variable, so
// there only what looks like a secret is hidden.

import { segmentsOf } from './never-shared'

const SETTINGS =
  /^(?:\.env.*|.*\.env\..*|dockerfile.*|.*\.(?:ya?ml|json[c5]?|toml|ini|cfg|conf|config|cnf|properties|xml|plist|hcl|tf|service))$/
/** Long lists of packages, some of which are called "js-tokens". */
const LOCKS: readonly string[] = ['package-lock.json', 'npm-shrinkwrap.json', 'pnpm-lock.yaml']

/** The end of the name. */
const SECRET =
  /(?:pass(?:w(?:or)?d|phrase|code)|pass(?![a-z])|pwd|secret|token|(?:api|access|private|auth|encryption|master|signing)[_-]?key|credential|connection[_-]?string|dsn)[\w.-]{0,48}/i
/** With what follows it, up to the value. */
const NAMED = [
  `${SECRET.source}["']?[ \\t]{0,8}(?:[:=]|>)[ \\t]*`,
  // "ENV DB_PASSWORD cat", "requirepass cat", "--requirepass cat"
  `^[ \\t]*(?:ENV|ARG)[ \\t]+\\w{0,48}?${SECRET.source}[ \\t]+`,
  `^[ \\t]*[\\w.-]{0,48}?${SECRET.source}[ \\t]+(?=\\S+\\s*$)`,
  `--[\\w-]{0,48}?${SECRET.source}["']?,?[ \\t]+(?=\\S)`,
].map(shape => new RegExp(shape, 'i'))

/**
 * Name and value may also stand side by side: "- name: DB_PASSWORD" and "value: cat", 'key="DbPassword" value="cat"',
 * "<key>API_KEY</key>" and "<string>cat</string>"
 */
const NAME = /\b(?:name|key|variable)["']?[ \t]{0,8}[:= >][ \t]{0,8}["']?([\w.-]+)/gi
const VALUE = /(?:(?<!\/)\b(?:value|default)["']?[ \t]{0,8}[:=>]|<string>)[ \t]*/i

const MARK = '[redacted]'
/** The value stands in the lines below, further in. */
const BELOW = /^(?:[|>][-+\d]{0,2}|[[{(])?\s*$/
/** "[passwords]", up to the next one. */
const SECTION = /^\[[^\]=,]*\]+\s*$/
const ENTRY = /^(\s*(?:-[ \t]+)?["']?([\w.-]+)["']?[ \t]*[:=][ \t]*)(.*)$/
/** Says where a secret is, not what it is. */
const PLACE = /^(?:file|external|name|key|environment|source|target|optional)$/i

const DASH = /^(\s*)-(?=\s)/
const LINES_TO_NAME = 20

export function isSettingsFile(path: string): boolean {
  const name = segmentsOf(path).at(-1) ?? ''
  return SETTINGS.test(name) && !LOCKS.includes(name)
}

interface Block {
  indent: number
  /** A text, whatever it looks like. */
  isText: boolean
}

/** `text`: all of the file, since what tells of a secret may stand lines away. */
export function hideSettings(path: string, text: string): string {
  if (!isSettingsFile(path)) return text
  const lines = text.split('\n')
  let within: Block | null = null
  let isSecret = false
  return lines
    .map((line, at) => {
      const indent = indentOf(line)
      if (SECTION.test(line)) within = SECRET.test(line) ? { indent: -1, isText: false } : null
      else if (within && indent >= 0 && indent <= within.indent) within = null
      else if (within) {
        const hidden = hideWithin(line, within)
        if (hidden !== line) return hidden
      }
      const names = namesIn(line)
      if (names.length) isSecret = names.some(name => SECRET.test(name))
      const beside = VALUE.exec(line)
      const named = firstOf(NAMED, line) ?? (beside && (isSecret || isSecretBelow(lines, at)) ? beside : null)
      if (!named) return line
      const end = named.index + named[0].length
      const value = line.slice(end)
      if (!BELOW.test(value)) return line.slice(0, end) + MARK
      within ??= { indent, isText: /[|>]/.test(value) }
      return line
    })
    .join('\n')
}

function firstOf(shapes: readonly RegExp[], line: string): RegExpExecArray | null {
  for (const shape of shapes) {
    const found = shape.exec(line)
    if (found) return found
  }
  return null
}

function hideWithin(line: string, { isText }: Block): string {
  if (!/\w/.test(line)) return line
  const [, start = '', name = '', value = ''] = (!isText && ENTRY.exec(line)) || []
  if (!start) return line.slice(0, line.search(/\S/)) + MARK
  return PLACE.test(name) || BELOW.test(value) ? line : start + MARK
}

/** What is in a list stands further in than its name, also where the dash doesn't. */
const indentOf = (line: string) => line.replace(DASH, '$1 ').search(/\S/)

const namesIn = (line: string) => Array.from(line.matchAll(NAME), ([, name = '']) => name)

/** "- value: cat", and then "name: DB_PASSWORD" */
function isSecretBelow(lines: readonly string[], at: number): boolean {
  const own = indentOf(lines[at] ?? '')
  for (const line of lines.slice(at + 1, at + 1 + LINES_TO_NAME)) {
    const indent = indentOf(line)
    if (indent < 0 || indent > own) continue
    // Another entry begins.
    if (indent < own || DASH.test(line) || VALUE.test(line)) return false
    const names = namesIn(line)
    if (names.length) return names.some(name => SECRET.test(name))
  }
  return false
}
