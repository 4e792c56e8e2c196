// Clones a repository. Its folder appears when everything is in it: half a clone would pass for a checkout whose other
// files were deleted, and that is what the next commit would say.

import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { flush } from '../../../common/node/flush.mjs'
import { move } from '../../../common/node/move.mjs'
import type { Env } from '../../core/platform'
import { redact, run, tildify } from '../../core/process'
import { openCheckout, safeEnv } from '../checkout/open'
import type { EnsureCheckoutOptions, EnsuredCheckout } from '../checkout-types'
import { currentBranch } from '../commands/current-branch'
import { git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { WITHOUT_PROGRAMS } from '../commands/remote'
import { GITHUB_LOGIN_MISSING, whyFailed } from '../commands/why'
import { renew } from '../github/token-store'
import { withSettings } from '../token-env'
import { markAsOwn } from './checkouts'
import { gitToken, remoteEnv, remoteSettings } from './remote-env'

const CLONE_TIMEOUT_MS = 600_000

export const CANCELED = 'Clone canceled.'

export interface CloneRequest extends EnsureCheckoutOptions {
  /** The program. */
  bin: string
  env: Env
  url: string
  /** "owner/name" of a repository on GitHub. */
  github: string | null
}

type Failure = Extract<EnsuredCheckout, { ok: false }>

export const failed = (message: string): Failure => ({ ok: false, message: redact(message) })

/** Null when all went well. */
export async function clone(folder: string, request: CloneRequest): Promise<Failure | null> {
  const { bin, url, signal, onLine, branch } = request
  const display = tildify(folder)
  const unfinished = join(dirname(folder), `.${basename(folder)}.cloning`)
  const discard = () => rm(unfinished, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  onLine?.(redact(`git clone ${url} ${display}`))

  const attempt = async () => {
    await discard()
    return run(bin, ['clone', '--progress', '--origin=origin', '--', url, unfinished], {
      env: withSettings(await remoteEnv(url, safeEnv(request.env, unfinished)), {
        ...WITHOUT_PROGRAMS,
        ...(await remoteSettings(url)),
      }),
      timeoutMs: CLONE_TIMEOUT_MS,
      signal,
      onShown: (_, line) => line.trim() && onLine?.(line.trim().replace(unfinished, display)),
      windowsHide: true,
    })
  }
  const token = await gitToken()
  let result = await attempt()
  // A token ends when it is renewed, also while git is still using it.
  if (
    token &&
    GITHUB_LOGIN_MISSING.test(result.stderr) &&
    (await renew('github', token))?.accessToken !== token
  ) {
    result = await attempt()
  }
  if (result.code !== 0 || result.aborted) {
    await discard()
    return result.aborted ? failed(CANCELED) : explain(result, request)
  }
  markAsOwn(unfinished, folder)
  await flush(unfinished)
  await move(unfinished, folder)
  if (branch) await switchBranch(folder, branch, request)
  return null
}

/** Not any "not found": a repository may also ask for a program that isn't installed. */
const MISSING = /repository (?:'.*' )?(?:not found|does not exist)/i

function explain(result: Parameters<typeof whyFailed>[0], { github, url }: CloneRequest): Failure {
  const output = result.stderr + result.stdout
  if (github && MISSING.test(output)) {
    return {
      ...failed(`${github} isn’t on GitHub, or the connected account can’t see it.`),
      missing: { github },
    }
  }
  const stderr = result.stderr.replace(/^Cloning into .*\n/, '')
  return {
    way: { open: 'address' },
    ...failed(`Couldn’t clone ${github ?? url}: ${whyFailed({ ...result, stderr })}`),
  }
}

/** Stays on the remote's own branch when there is none of this name. */
async function switchBranch(path: string, branch: string, { env, onLine }: CloneRequest): Promise<void> {
  const handle = await openCheckout({ path, display: tildify(path) }, env)
  const current = await currentBranch(handle)
  if (current === branch || branch.startsWith('-')) return
  onLine?.(`git switch ${branch}`)
  const { code } = await git(handle, ['switch', '--quiet', branch], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (code !== 0) {
    onLine?.(`Branch ${branch} isn’t on the remote; staying on ${current ?? 'the default branch'}.`)
  }
}
