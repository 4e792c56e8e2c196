// Hides what is assigned to a name that tells of a secret: in settings, code, commands and JSON, also where the JSON is
// itself a text in JSON and its quotes are escaped.

/** The end of the name and what follows it, up to the value. */
const ASSIGNED =
  '(?:passw(?:or)?d|secret|token|api[_-]?key|access[_-]?key)[\\w.-]{0,48}(?:\\\\*["\'])?[ \\t]*(?::=|[:=])[ \\t]*'

/** In double quotes, others may stand, and escaped ones too: half a secret would stay behind them. */
const IN_DOUBLE = String.raw`(?<double>")(?:[^"\\\s]|\\\S){8,}"`
const IN_JSON = String.raw`(?<json>\\+")(?:[^"\\\s]|\\+(?![\\"])|(?!\k<json>)(?:\\{4}){0,4}\\{3}"){8,}(?:\\{4}){0,4}\k<json>`
const IN_OTHERS = String.raw`(?<other>\\*['\x60])[^"'\x60\s]{8,}\k<other>`
const QUOTED = new RegExp(`(${ASSIGNED})(?:${IN_DOUBLE}|${IN_JSON}|${IN_OTHERS})`, 'gi')

export const hideQuotedAssignments = (text: string): string =>
  text.replace(QUOTED, (whole, assigned: string, double = '', json = '', other = '') => {
    const quote = double || json || other
    return whole.slice(assigned.length).includes('${') ? whole : `${assigned}${quote}[redacted]${quote}`
  })

const SHORTEST_BARE = 16
/** "DB_PASSWORD=": what a variable of this kind has is a secret, however short and plain it is. Another one's value is none. */
const OF_VARIABLE = /^(?:PASSWO?R?D|SECRET|TOKEN|API_?KEY|ACCESS_?KEY)=$/
const NO_SECRET = /^(?:$|[$%*]|(?:true|false|null|undefined)$)/

/** A quote ends a bare value as well: in JSON it is the end of the text that the value stands in. */
const VALUE_END = /[\s"'`()<>{}[\],;]|\\{1,8}[nrt"'`]/g
const MAY_FOLLOW = /^[\s"'`,;)}\]\\]?$/

export function hideBareAssignments(text: string): string {
  const assigned = new RegExp(ASSIGNED, 'gi')
  let clean = ''
  let at = 0
  let end = -1
  for (let found = assigned.exec(text); found; found = assigned.exec(text)) {
    const start = assigned.lastIndex
    // Names inside a value that stays are looked at as well. They end where it does, so nothing is read twice.
    if (end < start) end = endOfValue(text, start)
    const value = text.slice(start, end)
    const isPlain = value.length < SHORTEST_BARE || looksLikeCode(value)
    if (OF_VARIABLE.test(found[0]) ? NO_SECRET.test(value) : isPlain) continue
    if (!MAY_FOLLOW.test(text.charAt(end))) continue
    clean += `${text.slice(at, start)}[redacted]`
    at = end
    assigned.lastIndex = end
  }
  return clean + text.slice(at)
}

function endOfValue(text: string, start: number): number {
  VALUE_END.lastIndex = start
  return VALUE_END.exec(text)?.index ?? text.length
}

const CODE = [
  /^\d+$/,
  /^[a-z_$]+$/i,
  /^[a-z_$][\w$]*(?:\.[a-z_$][\w$]*)+$/i,
  /^[a-z][a-z0-9+.-]*:\/\//i,
  /^(?:\.{0,2}|~)\//,
]

const looksLikeCode = (value: string) => CODE.some(shape => shape.test(value))
