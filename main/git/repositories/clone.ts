// Clones a repository into a folder with another name, which gets its own when everything is there. Half a clone would
// pass for a checkout with deleted files, and the next commit would delete them.

import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { flush } from '../../../common/node/flush.mjs'
import { move } from '../../../common/node/move.mjs'
import type { Env } from '../../core/platform'
import { redact, run, tildify } from '../../core/process'
import { open, safeEnv } from '../checkout/open'
import type { EnsureCheckoutOptions, EnsuredCheckout } from '../checkout-types'
import { currentBranch } from '../commands/current-branch'
import { git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { WITHOUT_PROGRAMS } from '../commands/remote'
import { GITHUB_LOGIN_MISSING, why } from '../commands/why'
import { renew } from '../github/token-store'
import { withSettings } from '../token-env'
import { markAsOwn } from './checkouts'
import { gitToken, remoteEnv, remoteSettings } from './remote-env'

const CLONE_TIMEOUT_MS = 600_000

export const CANCELED = 'Clone canceled.'

export interface CloneRequest extends EnsureCheckoutOptions {
  /** The git program. */
  bin: string
  env: Env
  url: string
  /** "owner/name" of a repository on GitHub. */
  github: string | null
}

type Failure = Extract<EnsuredCheckout, { ok: false }>

export const failureOf = (message: string): Failure => ({ ok: false, message: redact(message) })

/** Null on success. */
export async function clone(folder: string, request: CloneRequest): Promise<Failure | null> {
  const { bin, url, signal, onLine, branch } = request
  const display = tildify(folder)
  const unfinished = join(dirname(folder), `.${basename(folder)}.cloning`)
  const discard = () => rm(unfinished, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  onLine?.(redact(`git clone ${url} ${display}`))

  const attempt = async () => {
    await discard()
    const cloneEnv = await remoteEnv(url, safeEnv(request.env, unfinished))
    const settings = { ...WITHOUT_PROGRAMS, ...(await remoteSettings(url)) }
    return run(bin, ['clone', '--progress', '--origin=origin', '--', url, unfinished], {
      env: withSettings(cloneEnv, settings),
      timeoutMs: CLONE_TIMEOUT_MS,
      signal,
      onShown: (_, line) => line.trim() && onLine?.(line.trim().replace(unfinished, display)),
      windowsHide: true,
    })
  }

  const token = await gitToken()
  let result = await attempt()
  // A renewal ends the old token, also while git is using it. Then it is tried again with the new one.
  if (
    token &&
    GITHUB_LOGIN_MISSING.test(result.stderr) &&
    (await renew('github', token))?.accessToken !== token
  ) {
    result = await attempt()
  }
  if (result.code !== 0 || result.aborted) {
    await discard()
    return result.aborted ? failureOf(CANCELED) : explainFailure(result, request)
  }

  markAsOwn(unfinished, folder)
  await flush(unfinished)
  await move(unfinished, folder)
  if (branch) await switchBranch(folder, branch, request)
  return null
}

/** Git's words for a repository that doesn't exist. "Not found" alone may be about a missing program. */
const MISSING = /repository (?:'.*' )?(?:not found|does not exist)/i

function explainFailure(result: Parameters<typeof why>[0], { github, url }: CloneRequest): Failure {
  const output = result.stderr + result.stdout
  if (github && MISSING.test(output)) {
    return {
      ...failureOf(`${github} isn’t on GitHub, or the connected account can’t see it.`),
      missing: { github },
    }
  }
  const stderr = result.stderr.replace(/^Cloning into .*\n/, '')
  return {
    way: { open: 'address' },
    ...failureOf(`Couldn’t clone ${github ?? url}: ${why({ ...result, stderr })}`),
  }
}

/** Checks the branch out. When the remote has none of this name, the default branch stays checked out. */
async function switchBranch(path: string, branch: string, { env, onLine }: CloneRequest): Promise<void> {
  const handle = await open({ path, display: tildify(path) }, env)
  const current = await currentBranch(handle)
  if (current === branch || branch.startsWith('-')) return
  onLine?.(`git switch ${branch}`)
  const { code } = await git(handle, ['switch', '--quiet', branch], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (code !== 0) {
    onLine?.(`Branch ${branch} isn’t on the remote; staying on ${current ?? 'the default branch'}.`)
  }
}
