// One file for all doubles of a test, with what was asked of them, in order: a line of JSON for each call. Doubles that
// run as programs write into it as well. A call that no double knows is marked with `unknown`, and is a finding: either
// the application asks for something that doesn't exist, or the double has to learn it.

import { appendFileSync, existsSync, readFileSync } from 'node:fs'

export interface DoubleCall {
  /** Which one was asked: "github", "claude". */
  double: string
  /** "GET /user", or a program with its arguments. */
  call: string
  [detail: string]: unknown
}

export function recordCall(file: string, call: DoubleCall): void {
  appendFileSync(file, `${JSON.stringify(call)}\n`)
}

export function readCalls(file: string): DoubleCall[] {
  if (!existsSync(file)) return []
  return readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line) as DoubleCall)
}
