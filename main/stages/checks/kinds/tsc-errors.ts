// Reads the errors in a TypeScript compiler's output, in both of the forms that it prints.

interface TscError {
  file: string
  line: number
  /** "TS2322" */
  code: string
  message: string
  /** The indented lines below the message, which explain it. */
  more: string[]
}

/** "src/pay.ts(3,7): error TS2322: …" and "src/pay.ts:3:7 - error TS2322: …" */
const FORMS = [/^(.+?)\((\d+),\d+\): error (TS\d+): (.*)$/, /^(.+?):(\d+):\d+ - error (TS\d+): (.*)$/]
const MOST_LINES_BELOW = 6

export function tscErrors(output: string): TscError[] {
  const errors: TscError[] = []
  for (const text of output.split('\n')) {
    const match = FORMS.map(form => form.exec(text.trim())).find(Boolean)
    const last = errors.at(-1)
    if (match) {
      const [, file, line, code, message] = match
      errors.push({ file: file!, line: Number(line), code: code!, message: message!, more: [] })
    } else if (last && last.more.length < MOST_LINES_BELOW && /^\s{2,}\S/.test(text)) {
      last.more.push(text.trim())
    }
  }
  return errors
}
