// The line of a command's output that tells how it went.

const LINES_READ = 12
/** More than those lines take; an output may have millions of characters. */
const END_READ = 20_000

const COUNTED = /\d+\s+(?:passed|failed|passing|failing|tests?|errors?|warnings?|problems?)\b/i
const TELLING = /[✓✔✗✖]|error|fail|warning|success|done|built|compiled|no problems|no errors|no issues/i

export function outcomeLine(output: string): string | null {
  const lines = output
    .slice(-END_READ)
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
  const line = lines.slice(-LINES_READ).findLast(each => COUNTED.test(each) || TELLING.test(each))
  return (line ?? lines.at(-1))?.replace(/^[✓✔✗✖]\s*/, '') ?? null
}
