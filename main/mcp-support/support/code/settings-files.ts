// In a settings file, a value behind a secret's name is one, however short or ordinary it is. In code it is mostly a variable, so
// there only what looks like a secret is hidden.

import { segmentsOf } from './never-shared'

const SETTINGS =
  /^(?:\.env.*|.*\.env\..*|dockerfile.*|.*\.(?:ya?ml|json[c5]?|toml|ini|cfg|conf|config|cnf|properties|xml|plist|hcl|tf|service))$/

/** The end of the name. */
const SECRET =
  /(?:pass(?:w(?:or)?d|phrase|code)|pass(?![a-z])|pwd|secret|token|(?:api|access|private|auth|encryption|master|signing)[_-]?key|credential|connection[_-]?string|dsn)[\w.-]{0,48}/i
/** With what follows it, up to the value. */
const NAMED = new RegExp(`${SECRET.source}["']?[ \\t]{0,8}(?:[:=]|>)[ \\t]*`, 'i')
/** "ENV DB_PASSWORD cat" */
const AFTER_BLANK = new RegExp(`^[-+ \\t]*(?:ENV|ARG)[ \\t]+\\w{0,48}?${SECRET.source}[ \\t]+`, 'i')

/**
 * Name and value may also stand side by side: "- name: DB_PASSWORD" and "value: cat", 'key="DbPassword" value="cat"',
 * "<key>API_KEY</key>" and "<string>cat</string>"
 */
const NAME = /\b(?:name|key|variable)["']?[ \t]{0,8}[:= >][ \t]{0,8}["']?([\w.-]+)/gi
const VALUE = /(?:(?<!\/)\b(?:value|default)["']?[ \t]{0,8}[:=>]|<string>)[ \t]*/i

const MARK = '[redacted]'
/** The value stands in the lines below, further in. */
const BELOW = /^(?:[|>][-+\d]{0,2})?\s*$/

/** `text`: of a file, of a patch, or one line of it. */
export function hideSettings(path: string, text: string): string {
  const file = segmentsOf(path).at(-1) ?? ''
  if (!SETTINGS.test(file)) return text
  let within: { indent: number; all: boolean } | null = null
  // Of a single line, nobody knows what it is the value of.
  let isSecrets = !text.includes('\n')
  let isUnnamed = false
  return text
    .split('\n')
    .map(line => {
      // A patch has a mark before each line.
      const indent = line.replace(/^[-+]/, ' ').search(/\S/)
      if (within && indent >= 0 && indent <= within.indent) within = null
      if (within && indent >= 0 && (within.all || !/[:={]/.test(line)))
        return `${line.slice(0, indent)}${MARK}`
      // A patch may begin in the middle of a list, whose name stands above. A Dockerfile has none.
      if (line.startsWith('@@ ')) isUnnamed = !/^dockerfile/i.test(file)
      else if (/[:={<]/.test(line)) isUnnamed = false
      else if (isUnnamed && /\w/.test(line)) return `${line.slice(0, indent)}${MARK}`
      const names = Array.from(line.matchAll(NAME), ([, name = '']) => name)
      if (names.length) isSecrets = names.some(name => SECRET.test(name))
      // Nor of the first lines that a patch shows of a place.
      else if (line.startsWith('@@ ')) isSecrets = true
      const named = NAMED.exec(line) ?? AFTER_BLANK.exec(line) ?? (isSecrets ? VALUE.exec(line) : null)
      if (!named) return line
      const end = named.index + named[0].length
      const value = line.slice(end)
      if (!BELOW.test(value)) return line.slice(0, end) + MARK
      within = { indent, all: value.trim() !== '' }
      return line
    })
    .join('\n')
}
