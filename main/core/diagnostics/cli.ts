// What the log keeps of a finished child process.

import { basename } from 'node:path'
import { firstNonEmpty } from '../process/text'
import { record } from './active'
import { clean } from './safe-url'

export interface FinishedChild {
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

export function recordCli(child: FinishedChild): void {
  const { file, args, code, ms, timedOut, aborted, spawnError, stdout, stderr } = child
  const failed = spawnError || timedOut || (code !== null && code !== 0 && !aborted)
  const stopped = timedOut ? 'timed out' : aborted ? 'aborted' : undefined
  const message = spawnError ?? stopped ?? firstNonEmpty(clean(stderr), clean(stdout))
  record({ level: failed ? 'error' : 'info', kind: 'cli', bin: basename(file), args, code, ms, message })
}
