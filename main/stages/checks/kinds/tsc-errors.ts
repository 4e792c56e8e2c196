// Reads the errors in a compiler's output, in its plain form and in the one for people.

interface TscError {
  file: string
  line: number
  /** "TS2322" */
  code: string
  message: string
  /** The indented lines below it. */
  more: string[]
}

const FORMS = [/^(.+?)\((\d+),\d+\): error (TS\d+): (.*)$/, /^(.+?):(\d+):\d+ - error (TS\d+): (.*)$/]
const MOST_MORE = 6

export function tscErrors(output: string): TscError[] {
  const errors: TscError[] = []
  for (const text of output.split('\n')) {
    const found = FORMS.map(form => form.exec(text.trim())).find(Boolean)
    const last = errors.at(-1)
    if (found) {
      const [, file, line, code, message] = found
      errors.push({ file: file!, line: Number(line), code: code!, message: message!, more: [] })
    } else if (last && last.more.length < MOST_MORE && /^\s{2,}\S/.test(text)) {
      last.more.push(text.trim())
    }
  }
  return errors
}
