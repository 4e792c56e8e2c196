// Which content a file of the folder has, by the names that git gives to contents, and who has changed it.

import { getShellEnv, run, which } from '../../core/process'
import { safeEnv } from './open'

const TIMEOUT_MS = 30_000

interface FileVersion {
  /** On the branch that the folder is on. Null: it isn't there. */
  committed: string | null
  /** In the folder, as it would be committed. */
  here: string | null
}

export async function fileVersion(checkout: string, path: string): Promise<FileVersion> {
  const [committed, here] = await Promise.all([
    askGit(checkout, ['rev-parse', '--verify', '--quiet', `HEAD:${path}`]),
    askGit(checkout, ['hash-object', '--', path]),
  ])
  return { committed, here }
}

/** Who has made the last commit that changed the file. */
export const lastAuthor = (checkout: string, path: string): Promise<string | null> =>
  askGit(checkout, ['log', '-1', '--format=%an', 'HEAD', '--', `:(literal)${path}`])

/** What a file has had, by the name of its content. Null: nobody here has ever committed that. */
export const contentOf = (checkout: string, content: string): Promise<string | null> =>
  askGit(checkout, ['cat-file', 'blob', content])

async function askGit(checkout: string, args: string[]): Promise<string | null> {
  const env = await getShellEnv()
  const git = await which('git', env)
  if (!git) return null
  const options = { env: safeEnv(env, checkout), timeoutMs: TIMEOUT_MS, windowsHide: true }
  const { code, stdout } = await run(git, ['-C', checkout, ...args], options)
  return (code === 0 && stdout.trim()) || null
}
