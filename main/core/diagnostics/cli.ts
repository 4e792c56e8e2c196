// What the log keeps of a finished child process.

import { basename } from 'node:path'
import { firstNonEmpty } from '../process/text'
import { record } from './active'
import { clean } from './safe-url'

interface FinishedChild {
  file: string
  args: readonly string[]
  code: number | null
  ms: number
  timedOut: boolean
  aborted: boolean
  spawnError?: string
  stdout: string
  stderr: string
}

/** What git prints when it is asked for a file, a branch or a commit that isn't there. */
const NOT_THERE =
  /does not exist in |exists on disk, but not in |(?:unknown|bad) revision|not a valid (?:object|commit) name|needed a single revision|couldn't find remote ref/i

/** Git answers a question with "no" by ending like a failure. Among the errors, that would hide the real ones. */
function isAnsweredNo({ file, code, stdout, stderr }: FinishedChild): boolean {
  if (!/^git(?:\.exe)?$/i.test(basename(file))) return false
  const isSilentFailure = code === 1 && !stdout.trim() && !stderr.trim()
  return isSilentFailure || NOT_THERE.test(stderr)
}

function hasFailed(child: FinishedChild): boolean {
  const { code, timedOut, aborted, spawnError } = child
  if (spawnError || timedOut) return true
  return code !== null && code !== 0 && !aborted && !isAnsweredNo(child)
}

function messageFor({ timedOut, aborted, spawnError, stdout, stderr }: FinishedChild): string | undefined {
  if (spawnError !== undefined) return spawnError
  if (timedOut) return 'timed out'
  if (aborted) return 'aborted'
  return firstNonEmpty(clean(stderr), clean(stdout))
}

export function recordCli(child: FinishedChild): void {
  const { file, args, code, ms } = child
  const level = hasFailed(child) ? 'error' : 'info'
  record({ level, kind: 'cli', bin: basename(file), args, code, ms, message: messageFor(child) })
}
