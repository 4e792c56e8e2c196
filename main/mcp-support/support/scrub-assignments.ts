// Hides values that are assigned to a secret's name, as `api_key = "…"`. They can stand in settings, code, commands and JSON, also in
// JSON that is itself a text in JSON, so that its quotes are escaped.

/** The end of a secret's name, and what stands between it and the value. */
const ASSIGNED =
  '(?:passw(?:or)?d|secret|token|api[_-]?key|access[_-]?key)[\\w.-]{0,48}(?:\\\\*["\'])?[ \\t]*(?::=|[:=])[ \\t]*'

// A value in double quotes can have other quotes in it, and escaped ones. It must not end there, or half of the secret would be left.
//
// In JSON within JSON, as `{\"token\":\"…\"}`, each quote has a backslash before it. A quote in the value itself then has three, and a
// backslash in the value is written as four. One level deeper, an inner quote has seven: four more.
const IN_DOUBLE = String.raw`(?<double>")(?:[^"\\\s]|\\\S){8,}"`
const IN_JSON = String.raw`(?<json>\\+")(?:[^"\\\s]|\\+(?![\\"])|(?!\k<json>)(?:\\{4}){0,4}\\{3}"){8,}(?:\\{4}){0,4}\k<json>`
const IN_OTHERS = String.raw`(?<other>\\*['\x60])[^"'\x60\s]{8,}\k<other>`
const QUOTED = new RegExp(`(${ASSIGNED})(?:${IN_DOUBLE}|${IN_JSON}|${IN_OTHERS})`, 'gi')

export const hideQuotedAssignments = (text: string): string =>
  text.replace(QUOTED, (whole, assigned: string, double = '', json = '', other = '') => {
    const quote = double || json || other
    // A text with "${…}" in it is put together by code, and holds no secret itself.
    return whole.slice(assigned.length).includes('${') ? whole : `${assigned}${quote}[redacted]${quote}`
  })

const SHORTEST_BARE = 16
/** The end of a variable such as "DB_PASSWORD=". Its value is a secret, however short and ordinary it is. */
const SECRET_VARIABLE = /^(?:PASSWO?R?D|SECRET|TOKEN|API_?KEY|ACCESS_?KEY)=$/
/** Nothing, a reference to another variable ("$DB_PASSWORD", "%TOKEN%"), stars in place of the secret, or a word of code. */
const NO_SECRET_VALUE = /^(?:$|[$%*]|(?:true|false|null|undefined)$)/

/** The end of a value without quotes. In JSON, a quote can close the text that the value stands in, so it ends the value as well. */
const VALUE_END = /[\s"'`()<>{}[\],;]|\\{1,8}[nrt"'`]/g
/** Any other sign behind it shows that the value is code: "token = readToken(file)". */
const MAY_FOLLOW_VALUE = /^[\s"'`,;)}\]\\]?$/

export function hideBareAssignments(text: string): string {
  const assignments = new RegExp(ASSIGNED, 'gi')
  let clean = ''
  let copiedUpTo = 0
  let valueEnd = -1
  for (let assignment = assignments.exec(text); assignment; assignment = assignments.exec(text)) {
    const valueStart = assignments.lastIndex
    // The last value may have a name in it, whose value ends at the same place. So the end needn't be looked for again.
    if (valueEnd < valueStart) valueEnd = endOfValue(text, valueStart)

    const value = text.slice(valueStart, valueEnd)
    const isHarmless = SECRET_VARIABLE.test(assignment[0])
      ? NO_SECRET_VALUE.test(value)
      : value.length < SHORTEST_BARE || looksLikeCode(value)
    if (isHarmless || !MAY_FOLLOW_VALUE.test(text.charAt(valueEnd))) continue

    clean += `${text.slice(copiedUpTo, valueStart)}[redacted]`
    copiedUpTo = valueEnd
    assignments.lastIndex = valueEnd
  }
  return clean + text.slice(copiedUpTo)
}

function endOfValue(text: string, start: number): number {
  VALUE_END.lastIndex = start
  return VALUE_END.exec(text)?.index ?? text.length
}

/** Numbers, words, names in code, addresses and paths. */
const CODE_SHAPES = [
  /^\d+$/,
  /^[a-z_$]+$/i,
  /^[a-z_$][\w$]*(?:\.[a-z_$][\w$]*)+$/i,
  /^[a-z][a-z0-9+.-]*:\/\//i,
  /^(?:\.{0,2}|~)\//,
]

const looksLikeCode = (value: string) => CODE_SHAPES.some(shape => shape.test(value))
