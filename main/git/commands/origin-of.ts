import type { Env } from '../../core/platform'
import { firstLine, run, which } from '../../core/process'

const TIMEOUT_MS = 10_000

/** The address of a folder's remote. */
export async function originOf(dir: string, env: Env): Promise<string | null> {
  const bin = await which('git', env)
  if (!bin) return null
  const args = ['-C', dir, 'remote', 'get-url', 'origin']
  const { code, stdout } = await run(bin, args, { env, timeoutMs: TIMEOUT_MS, windowsHide: true })
  return (code === 0 && firstLine(stdout)) || null
}
