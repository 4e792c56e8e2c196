// Hides the secrets in settings files before support sees them. There, the value of "DB_PASSWORD" is a secret, however short and
// ordinary it is. Settings can also be written as code, as settings.py: then only values in quotes are hidden, because others are
// variables. What looks like a secret by itself is hidden elsewhere, in all files (scrub.ts). In the examples here, "cat" is a secret.

import { segmentsOf } from './never-shared'

const SETTINGS_NAME =
  /^(?:\.env.*|.*\.env\..*|dockerfile.*|.*\.(?:ya?ml|json[c5]?|toml|ini|cfg|conf|config|cnf|properties|xml|plist|hcl|tf|service))$/
/** Settings that are written as code: "settings.py", "wp-config.php", "database.js" */
const SETTINGS_AS_CODE =
  /^(?:.*[._-])?(?:settings|config|secrets|credentials|database)(?:[._-].*)?\.(?:py|[cm]?[jt]s|php|rb|exs)$/
/** Long lists of packages. They hold no secrets, but some packages have names such as "js-tokens". */
const LOCK_FILES: readonly string[] = ['package-lock.json', 'npm-shrinkwrap.json', 'pnpm-lock.yaml']

/** The part of a name that tells of a secret, up to the name's end: "PASSWORD_FILE" of "DB_PASSWORD_FILE". */
const SECRET_NAME =
  /(?:pass(?:w(?:or)?d|phrase|code)|(?<!com|by)pass(?![a-z])|pwd|(?<![a-z])pw(?![a-z])|secret|token(?!iz)|(?:api|access|private|auth|encryption|master|signing)[_-]?key|(?<!public|publishable|primary|foreign|cache|sort|partition)[_-]key(?![\w-])|[_-]salt(?![\w-])|credential|connection[_-]?string|dsn)[\w.-]{0,48}/i
/** A secret's name with all that stands between it and the value. */
const NAMED_SECRETS = [
  `${SECRET_NAME.source}["']?[ \\t]{0,8}(?:[:=]|>)[ \\t]*`,
  // "ENV DB_PASSWORD cat", "requirepass cat", "--requirepass cat"
  `^[ \\t]*(?:ENV|ARG)[ \\t]+\\w{0,48}?${SECRET_NAME.source}[ \\t]+`,
  `^[ \\t]*[\\w.-]{0,48}?${SECRET_NAME.source}[ \\t]+(?=\\S+\\s*$)`,
  `--[\\w-]{0,48}?${SECRET_NAME.source}["']?,?[ \\t]+(?=\\S)`,
  // "Jwt": {"Key": "cat"}
  `(?:jwt|signing|encryption|hmac)[\\w.-]{0,24}["']?[ \\t]{0,8}[:=][ \\t]{0,8}\\{(?:[^}\\n]{0,256}?[\\s,{"'])?key["']?[ \\t]{0,8}[:=][ \\t]*`,
].map(shape => new RegExp(shape, 'i'))

/** In code, a secret's name up to the quote of its value. A type may stand between them: `password: string = "cat"`. */
const BEFORE_QUOTE = `(${SECRET_NAME.source}["'\\])]{0,3}[ \\t]{0,8}(?::[\\w.| [\\]]{1,48}(?==))?(?:=>|[:=,]|\\|\\||\\?\\?)[ \\t]{0,32})`
const QUOTED_SECRETS = [
  `${BEFORE_QUOTE}(["'\`])((?:(?!\\2)[^\\n]){1,1024})\\2`,
  // Values of several lines.
  `${BEFORE_QUOTE}("""|'''|\`)((?:(?!\\2)[^]){1,4096})\\2`,
].map(shape => new RegExp(shape, 'gi'))

/** Values that are no secrets: a switch, a version, a color, nothing at all, or a variable from which the secret is taken. */
const NO_SECRET_VALUE =
  /^["']?(?:true|false|null|[~^]?\d+\.\d+\.\d+|#[\da-f]{6}|\$\{\w+\}|\$\{\{[\w .-]*\}\}|(?:var|local|module|data)\.[\w.]+)?["']?(?:[ \t]*,)?\s*$/i
/**
 * Lines that only seem to have a secret: "max_tokens: 4096", "password_min_length: 8", the permissions of GitHub's workflows, and the
 * addresses to which nginx passes requests.
 */
const HARMLESS_LINE =
  /^\s*(?:["']?(?:max[\w-]{0,24}tokens|[\w.-]{0,64}(?:length|expir(?:y|es|ation)|ttl|timeout|lifetime|days|hours|minutes|seconds))["']?[ \t]*[:=][ \t]*["']?\d{1,9}[a-z]{0,7}["']?,?|id-token: (?:write|read|none)|secrets: inherit|(?:(?:proxy|fastcgi|uwsgi|scgi|grpc)_pass\w*|server_tokens|ssl_certificate_key)[ \t]+[^\s;@]+;)\s*$/i

/** A Kubernetes manifest of a secret. All values in its data are secrets, whatever their names are. */
const SECRET_MANIFEST = /^[ \t]*["']?kind["']?[ \t]*:[ \t]*["']?Secret\b/m
const MANIFEST_DATA = /^\s*["']?(?:data|stringData)["']?[ \t]*:[ \t]*/

/**
 * A name and its value can stand apart, each with a word that says what it is: "- name: DB_PASSWORD" and "value: cat",
 * 'key="DbPassword" value="cat"', "<key>API_KEY</key>" and "<string>cat</string>".
 */
const NAME = /\b(?:name|key|variable)["']?[ \t]{0,8}[:= >][ \t]{0,8}["']?([\w.-]+)/gi
const VALUE = /(?:(?<!\/)\b(?:value|default)["']?[ \t]{0,8}[:=>]|<string>)[ \t]*/i

const REDACTED = '[redacted]'
/** Nothing stands behind the name but at most the beginning of a list or text: the value is in the lines below, further in. */
const VALUE_BELOW = /^(?:[|>][-+\d]{0,2}|[[{(])?\s*$/
/** A value that goes on in the next line, because a bracket or a quote isn't closed. */
const UNCLOSED_VALUE = /^(?:[[{(](?!.*[\]})][ \t,]*$)|(["'])(?!.*\1))/
/** A value that goes on until the same quotes or the same word follow, however far in the lines stand: `<<END` */
const MULTILINE_START = /^(?:("""|''')(?!.*\1)|<<[-~]?["']?(\w+))/
/** The name of a group in which "key" alone is a secret's name: "jwt:" */
const KEY_GROUP =
  /^\s*(?:-[ \t]+)?["'[]{0,2}[\w.-]{0,48}?(?:jwt|signing|encryption|hmac)[\w.-]{0,24}["'\]]{0,2}[ \t]*(?:[:=][ \t]*(?:\{[ \t]*)?)?$/i
const KEY = /^\s*["']?key["']?[ \t]*[:=][ \t]*/i
/** The heading of a section, which goes on until the next heading: "[passwords]" */
const SECTION = /^\[[^\]=,]*\]+\s*$/
const ENTRY = /^(\s*(?:-[ \t]+)?["']?([\w.-]+)["']?[ \t]*[:=][ \t]*)(.*)$/
/** Names within a secret's block whose values only say where the secret is or of which kind: "file", "type". */
const LOCATION_NAME = /^(?:file|external|name|key|environment|source|target|optional|type|format)$/i

const DASH = /^(\s*)-(?=\s)/
/** How many lines below a value its name is looked for. */
const LINES_TO_NAME = 20
/** "pw=a" is the shortest line with a secret. Shorter ones are passed over quickly, because a file may have millions of them. */
const SHORTEST_LINE = 4

export function isSettingsFile(path: string): boolean {
  const name = segmentsOf(path).at(-1) ?? ''
  return (SETTINGS_NAME.test(name) || SETTINGS_AS_CODE.test(name)) && !LOCK_FILES.includes(name)
}

/** A secret value that takes several lines. */
interface Block {
  /** How far in its name stands. The block ends with the next line that isn't further in. */
  indent: number
  /** The quotes or the word that end the value, if it has such an end. */
  end?: string
  /** Whether the lines are a text, so that "type: x" in it is no entry with a name. */
  isPlainText: boolean
}

/** Needs the text of the whole file, since the name of a secret may stand some lines away from its value. */
export function hideSettings(path: string, text: string): string {
  if (!isSettingsFile(path)) return text
  if (SETTINGS_AS_CODE.test(segmentsOf(path).at(-1) ?? '')) return hideInCode(text)
  // A YAML file can have several documents, which know nothing of each other.
  return text
    .split(/^(?=---\s)/m)
    .map(hideInDocument)
    .join('')
}

function hideInCode(text: string): string {
  let clean = text
  for (const shape of QUOTED_SECRETS) {
    clean = clean.replace(shape, (whole, start: string, quote: string, value: string) => {
      // A template only says where the secret comes from.
      if (value.includes('${')) return whole
      return start + quote + value.replace(/.*\S.*/g, REDACTED) + quote
    })
  }
  return clean
}

const hideInDocument = (text: string): string => new DocumentRedactor(text).redacted()

/** Goes through a document line by line, since earlier lines tell whether the values in later ones are secrets. */
class DocumentRedactor {
  private readonly lines: readonly string[]
  private readonly shapes: readonly RegExp[]
  /** The secret of several lines that the current line belongs to. */
  private block: Block | null = null
  /** Whether the last name that stands apart from its value is a secret's: "- name: DB_PASSWORD". */
  private isNamedSecret = false
  /** How far in the group stands whose "key" is a secret, as "jwt:". Null outside of such a group. */
  private keyGroupIndent: number | null = null

  constructor(text: string) {
    this.lines = text.split('\n')
    this.shapes = SECRET_MANIFEST.test(text) ? [...NAMED_SECRETS, MANIFEST_DATA] : NAMED_SECRETS
  }

  redacted(): string {
    return this.lines.map((line, index) => this.hideInLine(line, index)).join('\n')
  }

  private hideInLine(line: string, index: number): string {
    if (this.block?.end) return this.hideMultilineText(line, this.block.end)

    const indent = indentOf(line)
    if (SECTION.test(line)) {
      this.block = SECRET_NAME.test(line) ? { indent: -1, isPlainText: false } : null
    } else if (this.block && indent >= 0 && indent <= this.block.indent) {
      this.block = null
    } else if (this.block) {
      const hidden = hideLineOfBlock(line, this.block)
      if (hidden !== line) return hidden
    }
    if (line.length < SHORTEST_LINE) return line

    this.noteNames(line, indent)
    const valueStart = this.startOfSecret(line, index)
    if (valueStart === null || HARMLESS_LINE.test(line)) return line
    return this.hideValue(line, valueStart, indent)
  }

  private hideMultilineText(line: string, end: string): string {
    const isEnd = line.trim() === end
    // A word ends the text only when it has the line to itself. Quotes end it anywhere.
    if (isEnd || (!/\w/.test(end) && line.includes(end))) this.block = null
    return isEnd || !line.trim() ? line : REDACTED
  }

  private noteNames(line: string, indent: number): void {
    const isSection = SECTION.test(line)
    const { keyGroupIndent } = this
    if (keyGroupIndent !== null && (isSection || (indent >= 0 && indent <= keyGroupIndent))) {
      this.keyGroupIndent = null
    }
    if (KEY_GROUP.test(line)) this.keyGroupIndent = isSection ? -1 : indent

    const names = namesIn(line)
    if (names.length) this.isNamedSecret = names.some(name => SECRET_NAME.test(name))
  }

  /** Where the value of a secret begins in the line. Null when it has none. */
  private startOfSecret(line: string, index: number): number | null {
    const valueApart = VALUE.exec(line)
    const isSecretApart = valueApart && (this.isNamedSecret || isNamedSecretBelow(this.lines, index))
    const match =
      firstMatch(this.shapes, line) ??
      (isSecretApart ? valueApart : null) ??
      (this.keyGroupIndent === null ? null : KEY.exec(line))
    return match && match.index + match[0].length
  }

  private hideValue(line: string, valueStart: number, indent: number): string {
    const value = line.slice(valueStart)
    const hidden = line.slice(0, valueStart) + REDACTED
    if (NO_SECRET_VALUE.test(value) && value.trim()) return line

    const [, quotes, word] = MULTILINE_START.exec(value) ?? []
    const end = quotes ?? word
    if (end) {
      this.block = { indent, isPlainText: true, end }
      return hidden
    }

    const isBelow = VALUE_BELOW.test(value)
    if (isBelow || UNCLOSED_VALUE.test(value)) {
      this.block ??= { indent, isPlainText: /^["'|>]/.test(value) || MANIFEST_DATA.test(line) }
    }
    return isBelow ? line : hidden
  }
}

function firstMatch(shapes: readonly RegExp[], line: string): RegExpExecArray | null {
  for (const shape of shapes) {
    const found = shape.exec(line)
    if (found) return found
  }
  return null
}

function hideLineOfBlock(line: string, { isPlainText }: Block): string {
  if (!/\w/.test(line)) return line
  const [, start = '', name = '', value = ''] = (!isPlainText && ENTRY.exec(line)) || []
  if (!start) return line.slice(0, line.search(/\S/)) + REDACTED
  return LOCATION_NAME.test(name) || VALUE_BELOW.test(value) || NO_SECRET_VALUE.test(value)
    ? line
    : start + REDACTED
}

/** How far in a line stands, or -1 when it is blank. A dash counts as a blank, because the entries of a list belong to its name. */
const indentOf = (line: string) => line.replace(DASH, '$1 ').search(/\S/)

const namesIn = (line: string) => Array.from(line.matchAll(NAME), ([, name = '']) => name)

/** Whether the name of the value in this line follows below, and is a secret's: "- value: cat", and then "name: DB_PASSWORD". */
function isNamedSecretBelow(lines: readonly string[], index: number): boolean {
  const ownIndent = indentOf(lines[index] ?? '')
  for (const line of lines.slice(index + 1, index + 1 + LINES_TO_NAME)) {
    const indent = indentOf(line)
    if (indent < 0 || indent > ownIndent) continue
    // Another entry begins.
    if (indent < ownIndent || DASH.test(line) || VALUE.test(line)) return false
    const names = namesIn(line)
    if (names.length) return names.some(name => SECRET_NAME.test(name))
  }
  return false
}
