// Runs a program while the user watches what it prints.

import { type ChildRunResult, type RunOptions, run } from '../../core/process'
import { timed } from '../../core/time-limit'
import type { ToolContext } from '../tool-adapter'

/** `command` is the command line that the user sees. It can leave out arguments that would only confuse. */
export async function runShown(
  command: string,
  file: string,
  args: readonly string[],
  { env, signal, emit }: Pick<ToolContext, 'env' | 'signal' | 'emit'>,
  options: RunOptions,
): Promise<ChildRunResult & { latencyMs: number }> {
  emit({ type: 'command', command })
  const onShown: RunOptions['onShown'] = (stream, text) => emit({ type: 'line', stream, text })
  const result = await timed(() => run(file, args, { env, signal, onShown, ...options }))
  emit({ type: 'exit', code: result.code, ok: result.code === 0 })
  return result
}
