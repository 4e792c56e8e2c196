// Finds the line of a command's output that tells how it went: "42 passed", "error TS2304: …".

const LINES_READ = 12
/** In characters: more than the last lines take. The whole output may have millions. */
const END_READ = 20_000

const COUNTS_RESULTS = /\d+\s+(?:passed|failed|passing|failing|tests?|errors?|warnings?|problems?)\b/i
const TELLS_RESULT = /[✓✔✗✖]|error|fail|warning|success|done|built|compiled|no problems|no errors|no issues/i

/** The last such line near the end, or else the very last line. Null: the command has printed nothing. */
export function outcomeLine(output: string): string | null {
  const lines = output
    .slice(-END_READ)
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
  const line = lines.slice(-LINES_READ).findLast(each => COUNTS_RESULTS.test(each) || TELLS_RESULT.test(each))
  return (line ?? lines.at(-1))?.replace(/^[✓✔✗✖]\s*/, '') ?? null
}
