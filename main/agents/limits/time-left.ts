// How long a program says that there is to wait: "try again in 3 days 5 hours", "reset after 2h15m3.5s", "retryDelay":"34s".

const UNITS = {
  ms: 1,
  s: 1000,
  m: 60_000,
  h: 60 * 60_000,
  d: 24 * 60 * 60_000,
  w: 7 * 24 * 60 * 60_000,
}

const AMOUNT = String.raw`(\d+(?:\.\d+)?|(?:half an?|a few|a couple(?: of)?|an?|one)(?=\s))\s*(?:more\s+)?(ms|[smhdw]|secs?|seconds?|mins?|minutes?|hrs?|hours?|days?|wks?|weeks?)(?![a-z])`
const NEXT = new RegExp(String.raw`^[\s,]*(?:and\s+)?${AMOUNT}`, 'i')

const BEFORE = [
  /\b(?:resets?|try again|retry|wait|available(?: again)?)\s+(?:in|after|for)\s+/i,
  /\bwait\s+/i,
  /\bretry-?(?:delay|after)["']?\s*[:=]\s*["']?/i,
]
const ABOUT = /^(?:about|around|approximately|another|at least|up to|less than|~)\s*/i
/** "120", as in HTTP's header Retry-After. A date begins with a number, too: "2027-01-04", "1/4/2027". */
const BARE_SECONDS = /^(\d+)\b(?!\s*[a-z:]|[-/.]\d)/i

const WORDS: Record<string, number> = {
  'half a': 0.5,
  'half an': 0.5,
  'a few': 5,
  'a couple': 2,
  'a couple of': 2,
}

/** In milliseconds; null when the text tells nothing of the kind. */
export function timeLeft(error: string): number | null {
  for (const words of BEFORE) {
    const match = words.exec(error)
    if (!match) continue
    const duration = error.slice(match.index + match[0].length).replace(ABOUT, '')
    const milliseconds = sumOf(duration) ?? secondsOf(duration)
    if (milliseconds !== null) return milliseconds
  }
  return null
}

/** "3 days 5 hours" */
function sumOf(text: string): number | null {
  let total: number | null = null
  let rest = text
  for (let part = NEXT.exec(rest); part; part = NEXT.exec(rest)) {
    const [all, amount = '', unit = ''] = part
    const length = /^ms$/i.test(unit) ? UNITS.ms : UNITS[unit[0]!.toLowerCase() as keyof typeof UNITS]
    const count = /^\d/.test(amount) ? Number(amount) : (WORDS[amount.toLowerCase()] ?? 1)
    total = (total ?? 0) + count * length
    rest = rest.slice(all.length)
  }
  return total
}

function secondsOf(text: string): number | null {
  const seconds = BARE_SECONDS.exec(text)?.[1]
  return seconds ? Number(seconds) * UNITS.s : null
}
