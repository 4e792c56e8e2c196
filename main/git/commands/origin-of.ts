import type { Env } from '../../core/platform'
import { firstLine, run, which } from '../../core/process'
import { GitError } from './git-error'
import { why } from './why'

const TIMEOUT_MS = 10_000

/** The address of a folder's remote. Null: it has none, or git isn't installed. Throws when git can't work in the folder at all. */
export async function originOf(dir: string, env: Env): Promise<string | null> {
  const bin = await which('git', env)
  if (!bin) return null
  const args = ['-C', dir, 'remote', 'get-url', 'origin']
  const result = await run(bin, args, { env, timeoutMs: TIMEOUT_MS, windowsHide: true })
  if (result.code === 128 && !/no such remote/i.test(result.stderr)) throw new GitError(why(result))
  return (result.code === 0 && firstLine(result.stdout)) || null
}
