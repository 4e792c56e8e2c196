// Hides the passwords that commands are given, also where a command is a list of arguments or stands in JSON. Ports,
// folders and names of projects have the same options elsewhere, so it goes by the program.

const MARK = '[redacted]'

/** Between two arguments: blanks, a line that goes on in the next, or the comma of a list, not of an object. */
const GAP = String.raw`(?:[ \t]|\\\r?\n|\\{3,8}n|,\s{0,16}(?=\\*["'])(?!\\*"[^"\\\n]{0,64}\\*"\s?:)){1,64}`
/** Elsewhere, a quote is the end of what the command stands in. So it is before a blank or a comma. */
const OPENS = String.raw`(?<!\\)(?<=^|[\s=:,]|\\n|["'\s]-(?:[pP]|[fgikLnsSv#]{0,8}[uU]))`
const NOT_EMPTY = String.raw`(?![\s,:}\]]|$)`
const QUOTED = String.raw`${OPENS}(?<quote>["'])${NOT_EMPTY}(?:(?!(?<!\\)\k<quote>)[^\n]){1,256}(?:(?<!\\)\k<quote>|(?=\n|$))`
/** In JSON, whose own quote ends it too: a long text may have been cut off. */
const ESCAPED = String.raw`${OPENS}(?<escaped>\\+["'])${NOT_EMPTY}(?:(?!(?<!\\)(?:\k<escaped>|"))[^\n]){1,256}(?:(?<!\\)\k<escaped>|(?=\n|$|"))`
/** "cat'$'dog" */
const WITHIN = String.raw`(?<!\\)(?<within>\\*["'])[^\s"'\\(){}[\],;:.]{1,64}\k<within>`
const WORD = String.raw`(?:${QUOTED}|${ESCAPED}|${WITHIN}|(?<!["'])[\]}]|[^\s"'\x60;|&),\]}\\]|,(?!\s{0,16}\\*["'])|\\(?![\\"'nrt\s])){1,512}`

const ARGUMENT = new RegExp(`${GAP}(?<word>${WORD})`, 'y')

/** Taken from elsewhere, to be filled in, another option, or hidden already. */
const OPEN = /^(?:$|[$<-]|\{\{|%\w+%|\*{3}|\[redacted|(?:true|false|id=.*)$)/

const SECRET_NAME = String.raw`[\w.-]{0,48}(?:passw(?:or)?d|pwd|secret|token|api[_-]?key|access[_-]?key)[\w.-]{0,48}`

interface Command {
  program: RegExp
  /** The beginning of an argument that ends in the secret. */
  before?: RegExp
  /** The argument before it. */
  option?: RegExp
  /** What that one begins with before the secret. */
  within?: RegExp
  /** Another program follows, with options of its own. */
  leads?: boolean
}

const COMMANDS: readonly Command[] = [
  // Without a value it asks, and "-p80:80" is a port.
  { program: program(String.raw`(?:mysql|mariadb)[\w-]{0,16}`), before: /^(?:-p(?!\d+:\d)|--password=)/ },
  { program: program('(?:redis|valkey|keydb)-cli'), option: /^(?:-a|--pass)$/ },
  {
    program: program('mongo(?:sh|dump|restore|export|import)?'),
    option: /^(?:-p|--password)$/,
  },
  { program: program('sqlcmd'), before: /^-P/, option: /^-P$/ },
  {
    program: program(String.raw`(?:docker|podman|nerdctl|skopeo|registry|az)[\s"',\\]{1,8}login`),
    before: /^-p/,
    option: /^(?:-p|--password)$/,
  },
  {
    program: program('(?:docker|podman|nerdctl|docker-compose|kubectl)'),
    before: new RegExp(`^(?:-e|--[a-z-]+=)?${SECRET_NAME}=`, 'i'),
  },
  { program: program('sshpass'), before: /^-p/, option: /^-p$/, leads: true },
  {
    program: program('curl'),
    before: /^(?:-[fgikLnsSv#]*[uU]|--(?:proxy-)?user=)[^:]*:/,
    option: /^(?:-[fgikLnsSv#]*[uU]|--(?:proxy-)?user)$/,
    within: /^(?!\w+:\/\/)[^:]*:/,
  },
]

function program(names: string): RegExp {
  return new RegExp(String.raw`\b${names}(?:\.exe)?(?:\\*["'](?=,))?(?=[\s,\\])`, 'gi')
}

export const hideInCommands = (text: string): string => COMMANDS.reduce(hideFor, hideNamed(text))

function hideFor(text: string, { program, before, option, within, leads }: Command): string {
  let clean = ''
  let at = 0
  program.lastIndex = 0
  while (program.test(text)) {
    let isNext = false
    for (;;) {
      // The program isn't looked for again in what was read: else a long text would be read many times.
      ARGUMENT.lastIndex = program.lastIndex
      const word = ARGUMENT.exec(text)?.groups?.word
      if (!word) break
      program.lastIndex = ARGUMENT.lastIndex
      const plain = unquoted(word)
      const stays = isNext ? (within ? within.exec(plain)?.[0] : '') : before?.exec(plain)?.[0]
      if (stays !== undefined && !OPEN.test(plain.slice(stays.length))) {
        clean += text.slice(at, ARGUMENT.lastIndex - word.length) + inQuotesOf(word, stays + MARK)
        at = ARGUMENT.lastIndex
      }
      if (leads && !isNext && !plain.startsWith('-')) break
      isNext = !isNext && !!option?.test(plain)
    }
  }
  return clean + text.slice(at)
}

/** Tells of a secret whatever the program is. */
const NAMED = new RegExp(
  String.raw`(?:\b(?:PGPASSWORD|MYSQL_PWD|REDISCLI_AUTH|SSHPASS)(?:\\*["'])?[ \t]*[:=][ \t]*|(?<=[\s"'])--(?:[\w-]{0,32}-)?(?:(?:require)?pass|passw(?:or)?d|token|secret|api-?key)(?:=|(?:\\*["'](?=,))?${GAP}))`,
  'g',
)
const VALUE = new RegExp(`^${WORD}`)
const LONGEST = 512

function hideNamed(text: string): string {
  let clean = ''
  let at = 0
  for (const found of text.matchAll(NAMED)) {
    const start = found.index + found[0].length
    if (start < at) continue
    const [word = ''] = VALUE.exec(text.slice(start, start + LONGEST)) ?? []
    const plain = unquoted(word)
    // "--token is missing"
    const isWord = !/[:=]\s*$/.test(found[0]) && !/\d/.test(plain)
    if (isWord || OPEN.test(plain)) continue
    clean += text.slice(at, start) + inQuotesOf(word, MARK)
    at = start + word.length
  }
  return clean + text.slice(at)
}

const unquoted = (word: string) => word.replace(/\\*["']/g, '')

function inQuotesOf(word: string, text: string): string {
  const [quote = ''] = /^\\*["']/.exec(word) ?? []
  return quote + text + quote
}
