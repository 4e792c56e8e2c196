// Hides passwords in command lines, as "mysql -pcat". The command can also be a list of arguments or stand in JSON. Elsewhere "-p"
// is a port or a folder, so each program has its own rules. In the examples here, "cat" is a secret.

const MARK = '[redacted]'

/** What stands between two arguments: blanks, a "\" at the end of a line, or the comma of a list. The comma of an object doesn't. */
const GAP = String.raw`(?:[ \t]|\\\r?\n|\\{3,8}n|,\s{0,16}(?=\\*["'])(?!\\*"[^"\\\n]{0,64}\\*"\s?:)){1,64}`
/** Where a quote opens an argument. Elsewhere, it closes the text that the command stands in. */
const OPENS = String.raw`(?<!\\)(?<=^|[\s=:,]|\\n|["'\s]-(?:[pP]|[fgikLnsSv#]{0,8}[uU]))`
const NOT_EMPTY = String.raw`(?![\s,:}\]]|$)`
const QUOTED = String.raw`${OPENS}(?<quote>["'])${NOT_EMPTY}(?:(?!(?<!\\)\k<quote>)[^\n]){1,256}(?:(?<!\\)\k<quote>|(?=\n|$))`
/** An argument in escaped quotes, as in JSON. The quote that closes the JSON text ends it as well, since the command may be cut off. */
const ESCAPED = String.raw`${OPENS}(?<escaped>\\+["'])${NOT_EMPTY}(?:(?!(?<!\\)(?:\k<escaped>|"))[^\n]){1,256}(?:(?<!\\)\k<escaped>|(?=\n|$|"))`
/** Quotes in the middle of an argument: "cat'$'dog" */
const WITHIN = String.raw`(?<!\\)(?<within>\\*["'])[^\s"'\\(){}[\],;:.]{1,64}\k<within>`
const WORD = String.raw`(?:${QUOTED}|${ESCAPED}|${WITHIN}|(?<!["'])[\]}]|[^\s"'\x60;|&),\]}\\]|,(?!\s{0,16}\\*["'])|\\(?![\\"'nrt\s])){1,512}`

const ARGUMENT = new RegExp(`${GAP}(?<word>${WORD})`, 'y')

/**
 * Arguments that are no secrets: a variable, a gap to fill in, another option, something that is hidden already, a mere "true",
 * or the "id=npm" by which Docker's "--secret" names one.
 */
const NO_SECRET_VALUE = /^(?:$|[$<-]|\{\{|%\w+%|\*{3}|\[redacted|(?:true|false|id=.*)$)/

const SECRET_NAME = String.raw`[\w.-]{0,48}(?:passw(?:or)?d|pwd|secret|token|api[_-]?key|access[_-]?key)[\w.-]{0,48}`

/** How a program is given a secret. */
interface Command {
  program: RegExp
  /** For a secret in the same argument: how that argument begins, as "-p" of "-pcat". */
  prefix?: RegExp
  /** For a secret in the next argument: the option before it, as "-a" of "-a cat". */
  optionBefore?: RegExp
  /** How that next argument begins before the secret, as "ann:" of "-u ann:cat". */
  prefixAfterOption?: RegExp
  /** Whether the program starts another one, whose options mean something else. */
  startsProgram?: boolean
}

const COMMANDS: readonly Command[] = [
  // "-p" alone has no value: the program asks for it. "-p80:80" is a port of a container.
  {
    program: programPattern(String.raw`(?:mysql|mariadb)[\w-]{0,16}`),
    prefix: /^(?:-p(?!\d+:\d)|--password=)/,
  },
  { program: programPattern('(?:redis|valkey|keydb)-cli'), optionBefore: /^(?:-a|--pass)$/ },
  {
    program: programPattern('mongo(?:sh|dump|restore|export|import)?'),
    optionBefore: /^(?:-p|--password)$/,
  },
  { program: programPattern('sqlcmd'), prefix: /^-P/, optionBefore: /^-P$/ },
  {
    program: programPattern(String.raw`(?:docker|podman|nerdctl|skopeo|registry|az)[\s"',\\]{1,8}login`),
    prefix: /^-p/,
    optionBefore: /^(?:-p|--password)$/,
  },
  {
    program: programPattern('(?:docker|podman|nerdctl|docker-compose|kubectl)'),
    prefix: new RegExp(`^(?:-e|--[a-z-]+=)?${SECRET_NAME}=`, 'i'),
  },
  { program: programPattern('sshpass'), prefix: /^-p/, optionBefore: /^-p$/, startsProgram: true },
  {
    program: programPattern('curl'),
    prefix: /^(?:-[fgikLnsSv#]*[uU]|--(?:proxy-)?user=)[^:]*:/,
    optionBefore: /^(?:-[fgikLnsSv#]*[uU]|--(?:proxy-)?user)$/,
    prefixAfterOption: /^(?!\w+:\/\/)[^:]*:/,
  },
]

function programPattern(names: string): RegExp {
  return new RegExp(String.raw`\b${names}(?:\.exe)?(?:\\*["'](?=,))?(?=[\s,\\])`, 'gi')
}

export const hideInCommands = (text: string): string => COMMANDS.reduce(hideForProgram, hideNamed(text))

function hideForProgram(text: string, command: Command): string {
  const { program, optionBefore, startsProgram } = command
  let clean = ''
  let copiedUpTo = 0
  program.lastIndex = 0
  while (program.test(text)) {
    let isAfterOption = false
    for (;;) {
      // Both patterns go on where the other one has ended, so that a long text is only read once.
      ARGUMENT.lastIndex = program.lastIndex
      const word = ARGUMENT.exec(text)?.groups?.word
      if (!word) break
      program.lastIndex = ARGUMENT.lastIndex

      const plain = unquoted(word)
      const visiblePart = partBeforeSecret(plain, command, isAfterOption)
      if (visiblePart !== undefined && !NO_SECRET_VALUE.test(plain.slice(visiblePart.length))) {
        clean +=
          text.slice(copiedUpTo, ARGUMENT.lastIndex - word.length) + inQuotesOf(word, visiblePart + MARK)
        copiedUpTo = ARGUMENT.lastIndex
      }
      if (startsProgram && !isAfterOption && !plain.startsWith('-')) break
      isAfterOption = !isAfterOption && !!optionBefore?.test(plain)
    }
  }
  return clean + text.slice(copiedUpTo)
}

/** The beginning of an argument that isn't secret. Undefined when there is no secret in the argument. */
function partBeforeSecret(
  argument: string,
  { prefix, prefixAfterOption }: Command,
  isAfterOption: boolean,
): string | undefined {
  if (!isAfterOption) return prefix?.exec(argument)?.[0]
  return prefixAfterOption ? prefixAfterOption.exec(argument)?.[0] : ''
}

/** Variables and options behind which a secret stands, whatever the program is: "PGPASSWORD=", "--token " */
const NAMED = new RegExp(
  String.raw`(?:\b(?:PGPASSWORD|MYSQL_PWD|REDISCLI_AUTH|SSHPASS)(?:\\*["'])?[ \t]*[:=][ \t]*|(?<=[\s"'])--(?:[\w-]{0,32}-)?(?:(?:require)?pass|passw(?:or)?d|token|secret|api-?key)(?:=|(?:\\*["'](?=,))?${GAP}))`,
  'g',
)
const VALUE = new RegExp(`^${WORD}`)
const LONGEST_VALUE = 512

function hideNamed(text: string): string {
  let clean = ''
  let copiedUpTo = 0
  for (const match of text.matchAll(NAMED)) {
    const valueStart = match.index + match[0].length
    if (valueStart < copiedUpTo) continue
    const [word = ''] = VALUE.exec(text.slice(valueStart, valueStart + LONGEST_VALUE)) ?? []
    const plain = unquoted(word)
    // In a sentence such as "--token is missing", the next word is no secret.
    const isWord = !/[:=]\s*$/.test(match[0]) && !/\d/.test(plain)
    if (isWord || NO_SECRET_VALUE.test(plain)) continue
    clean += text.slice(copiedUpTo, valueStart) + inQuotesOf(word, MARK)
    copiedUpTo = valueStart + word.length
  }
  return clean + text.slice(copiedUpTo)
}

const unquoted = (word: string) => word.replace(/\\*["']/g, '')

function inQuotesOf(word: string, text: string): string {
  const [quote = ''] = /^\\*["']/.exec(word) ?? []
  return quote + text + quote
}
