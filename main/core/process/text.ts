// Makes the output of programs, their failures and paths readable for people.

import { homedir } from 'node:os'
import { sep } from 'node:path'
import { redact } from './redact'

const FAILURE_LENGTH = 160

/** Control sequences, operating-system commands and the two-character escapes of terminals. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal sequences are made of them
const ANSI = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g

export const stripAnsi = (text: string): string => text.replace(ANSI, '')

/** The first line that is not blank, of the first text that has one. */
export function firstNonEmpty(...texts: (string | null | undefined)[]): string | undefined {
  for (const text of texts) {
    const line = text && /\S[^\r\n]*/.exec(text)
    if (line) return line[0].trimEnd()
  }
}

export const firstLine = (...texts: string[]): string => firstNonEmpty(...texts) ?? ''

export const shortened = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 1)}…` : text

/** The answer of a command whose shell may have printed something before, out of its start-up files. */
export function lastLine(text: string): string {
  const trimmed = text.trimEnd()
  return trimmed.slice(trimmed.lastIndexOf('\n') + 1).trim()
}

/** What Node.js says of a program that is written for a newer one. */
const NEEDS_NEWER_NODE = /^SyntaxError: .*\n\s+at .*\b(?:module|loader|cjs|esm)\b/m

/** Why a tool failed to run, in one line for people: by its start error, else its output. */
export function explainFailure(
  result: string | { spawnError?: string; stdout: string; stderr: string },
): string {
  const text =
    typeof result === 'string' ? result : (result.spawnError ?? `${result.stderr}\n${result.stdout}`)
  if (/spawn .+ ENOENT/.test(text)) return 'Its native binary is missing (incomplete install).'
  if (NEEDS_NEWER_NODE.test(text)) {
    return 'It needs a newer Node.js than yours. Get one from https://nodejs.org, and check again.'
  }
  const line = firstLine(redact(text))
  if (!line) return 'It exited without output.'
  return line.length > FAILURE_LENGTH ? `${line.slice(0, FAILURE_LENGTH - 3)}…` : line
}

/** A path for display, the home folder written as "~". */
export function tildify(path: string): string {
  const home = homedir()
  const isInHome = path === home || path.startsWith(home + sep) || path.startsWith(`${home}/`)
  return isInHome ? `~${path.slice(home.length)}` : path
}
