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

/** What git says when it is asked after a file, a branch or a commit that isn't there. */
const NOT_THERE =
  /does not exist in |exists on disk, but not in |(?:unknown|bad) revision|not a valid (?:object|commit) name|needed a single revision|couldn't find remote ref/i

/** A "no" of git, which ends like a failure: among the errors it would hide the real ones. */
const isNo = ({ file, code, stdout, stderr }: FinishedChild): boolean =>
  /^git(?:\.exe)?$/i.test(basename(file)) &&
  ((code === 1 && !stdout.trim() && !stderr.trim()) || NOT_THERE.test(stderr))

export function recordCli(child: FinishedChild): void {
  const { file, args, code, ms, timedOut, aborted, spawnError, stdout, stderr } = child
  const failed = spawnError || timedOut || (code !== null && code !== 0 && !aborted && !isNo(child))
  const stopped = timedOut ? 'timed out' : aborted ? 'aborted' : undefined
  const message = spawnError ?? stopped ?? firstNonEmpty(clean(stderr), clean(stdout))
  record({ level: failed ? 'error' : 'info', kind: 'cli', bin: basename(file), args, code, ms, message })
}
