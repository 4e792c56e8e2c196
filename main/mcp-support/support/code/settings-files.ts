// In a settings file, a value behind a secret's name is one, however short or ordinary it is. In code it is mostly a variable, so
// there only what looks like a secret is hidden, and what settings written as code have in quotes.

import { segmentsOf } from './never-shared'

const SETTINGS_NAME =
  /^(?:\.env.*|.*\.env\..*|dockerfile.*|.*\.(?:ya?ml|json[c5]?|toml|ini|cfg|conf|config|cnf|properties|xml|plist|hcl|tf|service))$/
/** "settings.py", "wp-config.php", "database.js" */
const SETTINGS_AS_CODE =
  /^(?:.*[._-])?(?:settings|config|secrets|credentials|database)(?:[._-].*)?\.(?:py|[cm]?[jt]s|php|rb|exs)$/
/** Long lists of packages, some of which are called "js-tokens". */
const LOCK_FILES: readonly string[] = ['package-lock.json', 'npm-shrinkwrap.json', 'pnpm-lock.yaml']

/** The end of the name. */
const SECRET_NAME =
  /(?:pass(?:w(?:or)?d|phrase|code)|(?<!com|by)pass(?![a-z])|pwd|(?<![a-z])pw(?![a-z])|secret|token(?!iz)|(?:api|access|private|auth|encryption|master|signing)[_-]?key|(?<!public|publishable|primary|foreign|cache|sort|partition)[_-]key(?![\w-])|[_-]salt(?![\w-])|credential|connection[_-]?string|dsn)[\w.-]{0,48}/i
/** With what follows it, up to the value. */
const NAMED_SECRETS = [
  `${SECRET_NAME.source}["']?[ \\t]{0,8}(?:[:=]|>)[ \\t]*`,
  // "ENV DB_PASSWORD cat", "requirepass cat", "--requirepass cat"
  `^[ \\t]*(?:ENV|ARG)[ \\t]+\\w{0,48}?${SECRET_NAME.source}[ \\t]+`,
  `^[ \\t]*[\\w.-]{0,48}?${SECRET_NAME.source}[ \\t]+(?=\\S+\\s*$)`,
  `--[\\w-]{0,48}?${SECRET_NAME.source}["']?,?[ \\t]+(?=\\S)`,
  // "Jwt": {"Key": "cat"}
  `(?:jwt|signing|encryption|hmac)[\\w.-]{0,24}["']?[ \\t]{0,8}[:=][ \\t]{0,8}\\{(?:[^}\\n]{0,256}?[\\s,{"'])?key["']?[ \\t]{0,8}[:=][ \\t]*`,
].map(shape => new RegExp(shape, 'i'))

/** In settings that are code, also behind a type. What isn't in quotes there only says where the secret comes from. */
const BEFORE_QUOTE = `(${SECRET_NAME.source}["'\\])]{0,3}[ \\t]{0,8}(?::[\\w.| [\\]]{1,48}(?==))?(?:=>|[:=,]|\\|\\||\\?\\?)[ \\t]{0,32})`
const QUOTED_SECRETS = [
  `${BEFORE_QUOTE}(["'\`])((?:(?!\\2)[^\\n]){1,1024})\\2`,
  // Values of several lines.
  `${BEFORE_QUOTE}("""|'''|\`)((?:(?!\\2)[^]){1,4096})\\2`,
].map(shape => new RegExp(shape, 'gi'))

/** Tells no secret: a switch, a version, a color, nothing at all, or where the secret is taken from. */
const NO_SECRET_VALUE =
  /^["']?(?:true|false|null|[~^]?\d+\.\d+\.\d+|#[\da-f]{6}|\$\{\w+\}|\$\{\{[\w .-]*\}\}|(?:var|local|module|data)\.[\w.]+)?["']?(?:[ \t]*,)?\s*$/i
/** "max_tokens: 4096", "password_min_length: 8", what GitHub's workflows may do with secrets, and where nginx passes requests on. */
const HARMLESS_LINE =
  /^\s*(?:["']?(?:max[\w-]{0,24}tokens|[\w.-]{0,64}(?:length|expir(?:y|es|ation)|ttl|timeout|lifetime|days|hours|minutes|seconds))["']?[ \t]*[:=][ \t]*["']?\d{1,9}[a-z]{0,7}["']?,?|id-token: (?:write|read|none)|secrets: inherit|(?:(?:proxy|fastcgi|uwsgi|scgi|grpc)_pass\w*|server_tokens|ssl_certificate_key)[ \t]+[^\s;@]+;)\s*$/i

/** Kubernetes keeps secret values under names of all kinds. */
const SECRET_MANIFEST = /^[ \t]*["']?kind["']?[ \t]*:[ \t]*["']?Secret\b/m
const MANIFEST_DATA = /^\s*["']?(?:data|stringData)["']?[ \t]*:[ \t]*/

/**
 * Name and value may also stand side by side: "- name: DB_PASSWORD" and "value: cat", 'key="DbPassword" value="cat"',
 * "<key>API_KEY</key>" and "<string>cat</string>"
 */
const NAME = /\b(?:name|key|variable)["']?[ \t]{0,8}[:= >][ \t]{0,8}["']?([\w.-]+)/gi
const VALUE = /(?:(?<!\/)\b(?:value|default)["']?[ \t]{0,8}[:=>]|<string>)[ \t]*/i

const REDACTED = '[redacted]'
/** The value stands in the lines below, further in. */
const VALUE_BELOW = /^(?:[|>][-+\d]{0,2}|[[{(])?\s*$/
/** A value that goes on in the next line. */
const UNCLOSED_VALUE = /^(?:[[{(](?!.*[\]})][ \t,]*$)|(["'])(?!.*\1))/
/** A value that goes on until the same stands there again, however far in. */
const MULTILINE_START = /^(?:("""|''')(?!.*\1)|<<[-~]?["']?(\w+))/
/** What is called just "key" in there is a secret. */
const KEY_GROUP =
  /^\s*(?:-[ \t]+)?["'[]{0,2}[\w.-]{0,48}?(?:jwt|signing|encryption|hmac)[\w.-]{0,24}["'\]]{0,2}[ \t]*(?:[:=][ \t]*(?:\{[ \t]*)?)?$/i
const KEY = /^\s*["']?key["']?[ \t]*[:=][ \t]*/i
/** "[passwords]", up to the next one. */
const SECTION = /^\[[^\]=,]*\]+\s*$/
const ENTRY = /^(\s*(?:-[ \t]+)?["']?([\w.-]+)["']?[ \t]*[:=][ \t]*)(.*)$/
/** Says where a secret is or of which kind, not what it is. */
const LOCATION_NAME = /^(?:file|external|name|key|environment|source|target|optional|type|format)$/i

const DASH = /^(\s*)-(?=\s)/
const LINES_TO_NAME = 20
/** "pw=a". A file may have millions of lines with less. */
const SHORTEST_LINE = 4

export function isSettingsFile(path: string): boolean {
  const name = segmentsOf(path).at(-1) ?? ''
  return (SETTINGS_NAME.test(name) || SETTINGS_AS_CODE.test(name)) && !LOCK_FILES.includes(name)
}

interface Block {
  indent: number
  /** What ends a text of several lines. */
  end?: string
  /** A text, whatever it looks like. */
  isPlainText: boolean
}

/** `text`: all of the file, since what tells of a secret may stand lines away. */
export function hideSettings(path: string, text: string): string {
  if (!isSettingsFile(path)) return text
  if (SETTINGS_AS_CODE.test(segmentsOf(path).at(-1) ?? '')) {
    return QUOTED_SECRETS.reduce(
      (clean, shape) =>
        clean.replace(shape, (whole, start: string, quote: string, value: string) =>
          value.includes('${') ? whole : start + quote + value.replace(/.*\S.*/g, REDACTED) + quote,
        ),
      text,
    )
  }
  return text
    .split(/^(?=---\s)/m)
    .map(hideInDocument)
    .join('')
}

function hideInDocument(text: string): string {
  const shapes = SECRET_MANIFEST.test(text) ? [...NAMED_SECRETS, MANIFEST_DATA] : NAMED_SECRETS
  const lines = text.split('\n')
  let within: Block | null = null
  let isSecret = false
  let keyed: number | null = null
  return lines
    .map((line, at) => {
      if (within?.end) {
        const { end } = within
        const isEnd = line.trim() === end
        // A word has a line to itself, quotes needn't.
        if (isEnd || (!/\w/.test(end) && line.includes(end))) within = null
        return isEnd || !line.trim() ? line : REDACTED
      }
      const indent = indentOf(line)
      if (SECTION.test(line)) {
        within = SECRET_NAME.test(line) ? { indent: -1, isPlainText: false } : null
      } else if (within && indent >= 0 && indent <= within.indent) {
        within = null
      } else if (within) {
        const hidden = hideLineOfBlock(line, within)
        if (hidden !== line) return hidden
      }
      if (line.length < SHORTEST_LINE) return line
      if (keyed !== null && (SECTION.test(line) || (indent >= 0 && indent <= keyed))) keyed = null
      if (KEY_GROUP.test(line)) keyed = SECTION.test(line) ? -1 : indent
      const names = namesIn(line)
      if (names.length) isSecret = names.some(name => SECRET_NAME.test(name))
      const beside = VALUE.exec(line)
      const named =
        firstMatch(shapes, line) ??
        (beside && (isSecret || isNamedSecretBelow(lines, at)) ? beside : null) ??
        (keyed === null ? null : KEY.exec(line))
      if (!named || HARMLESS_LINE.test(line)) return line
      const end = named.index + named[0].length
      const value = line.slice(end)
      if (NO_SECRET_VALUE.test(value) && value.trim()) return line
      const [, quotes, word] = MULTILINE_START.exec(value) ?? []
      if (quotes ?? word) {
        within = { indent, isPlainText: true, end: quotes ?? word }
        return line.slice(0, end) + REDACTED
      }
      const isBelow = VALUE_BELOW.test(value)
      if (isBelow || UNCLOSED_VALUE.test(value)) {
        within ??= { indent, isPlainText: /^["'|>]/.test(value) || MANIFEST_DATA.test(line) }
      }
      return isBelow ? line : line.slice(0, end) + REDACTED
    })
    .join('\n')
}

function firstMatch(shapes: readonly RegExp[], line: string): RegExpExecArray | null {
  for (const shape of shapes) {
    const found = shape.exec(line)
    if (found) return found
  }
  return null
}

function hideLineOfBlock(line: string, { isPlainText: isText }: Block): string {
  if (!/\w/.test(line)) return line
  const [, start = '', name = '', value = ''] = (!isText && ENTRY.exec(line)) || []
  if (!start) return line.slice(0, line.search(/\S/)) + REDACTED
  return LOCATION_NAME.test(name) || VALUE_BELOW.test(value) || NO_SECRET_VALUE.test(value)
    ? line
    : start + REDACTED
}

/** What is in a list stands further in than its name, also where the dash doesn't. */
const indentOf = (line: string) => line.replace(DASH, '$1 ').search(/\S/)

const namesIn = (line: string) => Array.from(line.matchAll(NAME), ([, name = '']) => name)

/** "- value: cat", and then "name: DB_PASSWORD" */
function isNamedSecretBelow(lines: readonly string[], at: number): boolean {
  const ownIndent = indentOf(lines[at] ?? '')
  for (const line of lines.slice(at + 1, at + 1 + LINES_TO_NAME)) {
    const indent = indentOf(line)
    if (indent < 0 || indent > ownIndent) continue
    // Another entry begins.
    if (indent < ownIndent || DASH.test(line) || VALUE.test(line)) return false
    const names = namesIn(line)
    if (names.length) return names.some(name => SECRET_NAME.test(name))
  }
  return false
}
