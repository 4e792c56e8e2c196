// Reads the type errors in a compiler's output, in all forms that TypeScript's compiler and those for components print.

import { objectIn } from '../../../../common/json'

export interface FoundTypeError {
  file: string
  line: number
  /** "TS2322". Null: the compiler doesn't say. */
  code: string | null
  message: string
  /** The indented lines below the message, which explain it. */
  more: string[]
}

type ErrorLine = Omit<FoundTypeError, 'more'>

/**
 * TypeScript: "src/pay.ts(3,7): error TS2322: …" and "src/pay.ts:3:7 - error TS2322: …". Astro: "src/pay.astro:3:7 - error ts(2322): …".
 * Svelte: '1798982356730 ERROR "src/Pay.svelte" 3:7 "…"'
 */
const FORMS = [
  /^(?<file>.+?)\((?<line>\d+),\d+\): error TS(?<code>\d+): (?<message>.*)$/,
  /^(?<file>.+?):(?<line>\d+):\d+ - error (?:TS|\w+\()(?<code>\d+)\)?: (?<message>.*)$/,
  /^\d+ ERROR "(?<file>[^"]+)" (?<line>\d+):\d+ "(?<message>.*)"$/,
]
/** Svelte's usual form has two lines: "/home/ana/shop/src/Pay.svelte:3:7" and "Error: … (ts)" */
const PLACE = /^(.+):(\d+):\d+$/
const ERROR_BELOW = /^Error: (.*?)(?: \(\w+\))?$/
const MOST_LINES_BELOW = 6
/** Compilers mark the place in a line of code like this. */
const UNDERLINE = /^[\s~^]+$/

export function tscErrors(output: string): FoundTypeError[] {
  const errors: FoundTypeError[] = []
  const lines = output.split('\n')
  for (const [index, text] of lines.entries()) {
    const error = errorIn(text.trim(), lines[index - 1]?.trim() ?? '')
    const last = errors.at(-1)
    const explains = /^\s{2,}\S/.test(text) && !UNDERLINE.test(text)
    if (error) errors.push({ ...error, more: [] })
    else if (last && last.more.length < MOST_LINES_BELOW && explains) last.more.push(text.trim())
  }
  return errors
}

function errorIn(text: string, textAbove: string): ErrorLine | null {
  const groups = FORMS.map(form => form.exec(text)?.groups).find(Boolean)
  if (groups) {
    const { file = '', line, code, message = '' } = groups
    return { file, line: Number(line), code: code ? `TS${code}` : null, message }
  }
  const [, message] = ERROR_BELOW.exec(text) ?? []
  const [, file, line] = PLACE.exec(textAbove) ?? []
  if (message && file) return { file, line: Number(line), code: null, message }
  return verboseErrorIn(text)
}

/** Svelte's form for programs: '1798982356950 {"type":"ERROR","filename":"src/Pay.svelte","start":{"line":2,…},…}'. Its lines count from 0. */
function verboseErrorIn(text: string): ErrorLine | null {
  const [, json = ''] = /^\d+ (\{"type":"ERROR".*\})$/.exec(text) ?? []
  const error = objectIn<{ filename: string; start: { line: number }; message: string; code: number }>(json)
  if (!error?.filename) return null
  const { filename, start, message = '', code } = error
  return {
    file: filename,
    line: (start?.line ?? 0) + 1,
    code: typeof code === 'number' ? `TS${code}` : null,
    message,
  }
}
