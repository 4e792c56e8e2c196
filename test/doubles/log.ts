// One log for all doubles of a test: what was asked of them, in order. An unknown request is a finding.

import { appendFileSync, existsSync, readFileSync } from 'node:fs'

export interface DoubleCall {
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
