// Finds every copy of a program on this computer, with its version and how it was installed. The application uses the copy that the
// user's terminal would start, or the next one that works.

import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import type { Env } from '../../core/platform'
import { explainFailure, isExecutable, run, searchFiles, tildify } from '../../core/process'
import type { Binary, BinarySource, ToolStatus } from '../tool-adapter'

/** How long a program may take to tell its version. Some need seconds, and much more while the computer is busy. */
export const PATIENCE_MS = 60_000

/** By these, a program's path tells how it was installed: the names of its packages, and parts of its own installer's paths. */
interface SourceMarkers {
  npm?: string
  uv?: string
  pipx?: string
  standalone?: string[]
}

interface FoundVersion {
  version: string | null
  /** Why the version isn't known. */
  error: string | null
  /** True when the program hasn't answered in time. It may work all the same, so it can be used. */
  slow?: boolean
}

export type FindVersion = (path: string, real: string, env: Env) => Promise<FoundVersion>

export type FoundBinaries = Pick<ToolStatus, 'binary' | 'others' | 'state'>

export async function detectBinaries(
  name: string,
  env: Env,
  markers: SourceMarkers,
  findVersion: FindVersion,
): Promise<FoundBinaries> {
  const candidates = await findCandidates(name, env)
  const copies = await Promise.all(
    candidates.map(async ({ path, real }): Promise<Binary> => {
      const { version, error, slow = false } = await findVersion(path, real, env)
      const ok = version !== null || slow
      const source = classifySource(real, markers)
      return {
        path: tildify(path),
        version,
        source,
        ok,
        error: version === null ? (error ?? 'It failed to start.') : null,
      }
    }),
  )

  // A copy that has only been slow to answer is better than a broken one.
  const binary = copies.find(({ error }) => !error) ?? copies.find(({ ok }) => ok) ?? copies[0] ?? null
  return { binary, others: copies.filter(copy => copy !== binary), state: stateOf(binary) }
}

function stateOf(binary: Binary | null): ToolStatus['state'] {
  if (!binary) return 'not_installed'
  return binary.ok ? 'ready' : 'broken'
}

/** The copies in the order of the search path. A link and the file behind it count as one. */
async function findCandidates(name: string, env: Env): Promise<{ path: string; real: string }[]> {
  const files = searchFiles(name, env)
  const executable = await Promise.all(files.map(isExecutable))
  const pathsByRealPath = new Map<string, string>()
  for (const path of files.filter((_, at) => executable[at])) {
    const real = await realpath(path).catch(() => path)
    if (!pathsByRealPath.has(real)) pathsByRealPath.set(real, path)
  }
  return [...pathsByRealPath].map(([real, path]) => ({ path, real }))
}

export function classifySource(realPath: string, markers: SourceMarkers): BinarySource {
  const path = realPath.replaceAll('\\', '/')
  const { npm, uv, pipx, standalone = [] } = markers
  const rules: [BinarySource, unknown][] = [
    ['npm', npm && (path.includes(`/node_modules/${npm}/`) || /\/npm\/[^/]+\.(?:cmd|ps1)$/i.test(path))],
    ['uv', uv && path.includes(`/uv/tools/${uv}/`)],
    ['pipx', pipx && path.includes(`/pipx/venvs/${pipx}/`)],
    ['brew', /\/(?:Caskroom|Cellar)\//.test(path)],
    ['standalone', standalone.some(part => path.includes(part))],
  ]
  return rules.find(([, holds]) => holds)?.[0] ?? 'other'
}

/** Learns a program's version from `--version`. `read` finds it in the output. */
export const askVersion =
  (read: (output: string) => string | undefined, timeoutMs = PATIENCE_MS): FindVersion =>
  async (path, _, env) => {
    const result = await run(path, ['--version'], { env, timeoutMs })
    const version = (result.code === 0 && read(result.stdout)) || null
    if (version) return { version, error: null }
    if (result.timedOut) return notAnsweredInTime('--version', timeoutMs)
    return { version, error: explainFailure(result) }
  }

export const notAnsweredInTime = (question: string, timeoutMs: number): FoundVersion => ({
  version: null,
  error: `It did not answer \`${question}\` within ${timeoutMs / 1000} s. It may only be slow now: check again.`,
  slow: true,
})

/** Throws when the tool has no working program. */
export function binaryPath({ binary, product }: Pick<ToolStatus, 'binary' | 'product'>): string {
  if (!binary?.ok) throw new Error(`${product} is not available.`)
  return binary.path.replace(/^~/, () => homedir())
}
