// Runs one program of a check: its terminal shows what people may see of it, and nothing that it has started outlives it.

import { type ChildRunResult, run } from '../../../core/process'
import type { CheckContext } from '../definition'
import { minutesText } from '../findings/words'
import type { LineLevel } from '../records'
import { commandLine } from '../repository/commands'
import { classify } from './output'

interface Scene extends Pick<CheckContext, 'env' | 'repo' | 'timeoutMs' | 'signal'> {
  add(text: string, level?: LineLevel): void
  /** The testing time limit has ended a program. */
  onLimit(): void
}

export const execIn =
  ({ env: ownEnv, repo, timeoutMs: limitMs, signal: ended, add, onLimit }: Scene): CheckContext['exec'] =>
  async (file, args, { echo = true, env = ownEnv, cwd = repo.root, timeoutMs, onLine, signal } = {}) => {
    if (echo) add(`$ ${commandLine(file, args).replaceAll(`${repo.root}/`, '')}`, 'cmd')
    const result: ChildRunResult = await run(file, args, {
      env,
      cwd,
      timeoutMs,
      endsAll: true,
      windowsHide: true,
      signal: signal ? AbortSignal.any([signal, ended]) : ended,
      onLine: onLine && ((_, text) => onLine(text)),
      onShown(_, text) {
        if (echo && text.trim()) add(text.trimEnd(), classify(text))
      },
    })
    if (echo && result.spawnError) add(result.spawnError, 'error')
    if (result.timedOut && !ended.aborted && (timeoutMs ?? 0) >= limitMs) {
      onLimit()
      add(
        `Stopped: still running after ${minutesText(limitMs)}, the testing time limit (Test settings).`,
        'error',
      )
    } else if (result.timedOut && echo) {
      add('Timed out.', 'error')
    }
    return result
  }
