// Runs the programs of a check. Its terminal shows what they print, without secrets, and whatever they have started ends with them.

import { type ChildRunResult, run } from '../../../core/process'
import type { CheckContext } from '../definition'
import { minutesText } from '../findings/words'
import type { LineLevel } from '../records'
import { commandLine } from '../repository/commands'
import { classify } from './output'

interface ExecContext extends Pick<CheckContext, 'env' | 'repo' | 'timeoutMs' | 'signal'> {
  add(text: string, level?: LineLevel): void
  /** Called when the testing time limit has ended a program. */
  onLimit(): void
}

export const execIn =
  ({
    env: checkEnv,
    repo,
    timeoutMs: limitMs,
    signal: checkSignal,
    add,
    onLimit,
  }: ExecContext): CheckContext['exec'] =>
  async (file, args, { echo = true, env = checkEnv, cwd = repo.root, timeoutMs, onLine, signal } = {}) => {
    const command = commandLine(file, args).replaceAll(`${repo.root}/`, '')
    if (echo) add(`$ ${command}`, 'cmd')
    const result: ChildRunResult = await run(file, args, {
      env,
      cwd,
      timeoutMs,
      endsAll: true,
      windowsHide: true,
      signal: signal ? AbortSignal.any([signal, checkSignal]) : checkSignal,
      onLine: onLine && ((_, text) => onLine(text)),
      onShown(_, text) {
        if (echo && text.trim()) add(text.trimEnd(), classify(text))
      },
    })
    if (echo && result.spawnError) add(result.spawnError, 'error')
    // A program may also have a shorter limit of its own, which says nothing of the product's tests.
    if (result.timedOut && !checkSignal.aborted && (timeoutMs ?? 0) >= limitMs) {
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
