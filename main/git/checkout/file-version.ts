// Tells contents of a file apart by their blob ids, which git computes from the content, and tells who has changed a file.

import { getShellEnv, run, which } from '../../core/process'
import { safeEnv } from './open'

const TIMEOUT_MS = 30_000

interface FileVersion {
  /** The blob id of the last commit's version. Null: the file isn't in it. */
  committed: string | null
  /** The blob id of the folder's version. Null: the file isn't there. */
  here: string | null
}

export async function fileVersion(checkout: string, path: string): Promise<FileVersion> {
  const [committed, here] = await Promise.all([
    askGit(checkout, ['rev-parse', '--verify', '--quiet', `HEAD:${path}`]),
    askGit(checkout, ['hash-object', '--', path]),
  ])
  return { committed, here }
}

/** The author of the last commit that changed the file. */
export const lastAuthor = (checkout: string, path: string): Promise<string | null> =>
  askGit(checkout, ['log', '-1', '--format=%an', 'HEAD', '--', `:(literal)${path}`])

/** The content with this blob id. Null: it was never committed here. */
export const contentOf = (checkout: string, blob: string): Promise<string | null> =>
  askGit(checkout, ['cat-file', 'blob', blob])

/** Git's output without blanks around it. Null when it fails or says nothing. */
async function askGit(checkout: string, args: string[]): Promise<string | null> {
  const env = await getShellEnv()
  const git = await which('git', env)
  if (!git) return null
  const options = { env: safeEnv(env, checkout), timeoutMs: TIMEOUT_MS, windowsHide: true }
  const { code, stdout } = await run(git, ['-C', checkout, ...args], options)
  return (code === 0 && stdout.trim()) || null
}
