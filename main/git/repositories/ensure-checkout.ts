// Gets a project its checkout: the one it has, one that the application has made for another project, or a new one.

import { existsSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { getShellEnv, tildify } from '../../core/process'
import { open } from '../checkout/open'
import { serialized } from '../checkout/queue'
import {
  type Checkout,
  type EnsureCheckoutOptions,
  type EnsuredCheckout,
  GITHUB_HOST,
} from '../checkout-types'
import { messageOf } from '../commands/git-error'
import { gitProgram } from '../commands/git-program'
import { sha } from '../commands/sha'
import { githubRepo, repoFolderName, sameRemote } from './addresses'
import { findCheckout, isOwn, knownAddress, rememberCheckout } from './checkouts'
import { CANCELED, type CloneRequest, clone, failureOf } from './clone'
import { followAddress } from './follow-address'
import { keepLogin } from './logins'
import { gitToken } from './remote-env'
import { ensureWritable, getCloneRoot, getDefaults } from './settings'

/** So many names are tried for a clone's folder: "shop", "shop-2" and so on. */
const MOST_FOLDERS = 49

/** Time limit for a new address while a screen waits. */
const QUICK_TIMEOUT_MS = 8000

/**
 * Gives the project's checkout, and clones the repository when there is none yet. `address` is what the user has
 * entered.
 */
export async function ensureCheckout(
  projectId: string,
  address: string,
  env: Env,
  options: EnsureCheckoutOptions = {},
): Promise<EnsuredCheckout> {
  const existing = findCheckout(projectId)
  if (existing && !hasMoved(projectId, address)) {
    return { ok: true, checkout: existing, how: 'existing' }
  }

  const program = await gitProgram(env)
  if (!program.ok) return failureOf(program.error.message)
  const withoutLogin = await keepLogin(address)
  if (!withoutLogin.ok) return failureOf(withoutLogin.error.message)
  const repository = withoutLogin.data
  const github = githubRepo(repository)
  const url = addressOf(repository, github)
  if (github && url.startsWith('https:') && !(await gitToken())) {
    return {
      ...failureOf('Connect GitHub in Settings → Repository providers so Plovin can clone the repository.'),
      way: { open: 'repositories' },
    }
  }

  if (existing) {
    // The address was changed. The clone stays the project's when it has the same history as the repository there.
    const moved = { projectId, checkout: existing, address: repository, url, env }
    const follows = await followAddress(moved).catch(messageOf)
    // A text says why the new address can't be reached.
    if (typeof follows === 'string') return { ...failureOf(follows), way: { open: 'address' } }
    if (follows) return { ok: true, checkout: existing, how: 'existing' }
  }

  const root = getCloneRoot()
  const problem = ensureWritable(root)
  if (problem) return failureOf(problem)
  const request = { ...options, bin: program.data, env, github, url }
  return cloneInTurn(projectId, root, repoFolderName(repository), request)
}

/** Clones one after another: two projects that want the same repository at the same moment get the same clone. */
function cloneInTurn(
  projectId: string,
  root: string,
  name: string,
  request: CloneRequest,
): Promise<EnsuredCheckout> {
  let isWaiting = true
  const turn = serialized(`clone ${join(root, name)}`, () => {
    isWaiting = false
    return findOrClone(projectId, root, name, request)
  })
  // Once it has begun, the clone itself notices when it is canceled.
  const canceled = new Promise<EnsuredCheckout>(resolve =>
    request.signal?.addEventListener('abort', () => isWaiting && resolve(failureOf(CANCELED)), {
      once: true,
    }),
  )
  return Promise.race([turn, canceled]).catch(error => failureOf(messageOf(error)))
}

/** The address that git gets. For GitHub, the user chooses between https and ssh. */
function addressOf(repository: string, github: string | null): string {
  if (!github) return repository.trim()
  return getDefaults().cloneProtocol === 'ssh'
    ? `git@${GITHUB_HOST}:${github}.git`
    : `https://${GITHUB_HOST}/${github}.git`
}

/** Uses a clone of the same repository that was made for another project, else makes one in the first free folder. */
async function findOrClone(
  projectId: string,
  root: string,
  name: string,
  request: CloneRequest,
): Promise<EnsuredCheckout> {
  for (let number = 1; number <= MOST_FOLDERS; number++) {
    const folder = join(root, number === 1 ? name : `${name}-${number}`)
    if (await isCloneOf(folder, request)) {
      return { ok: true, checkout: rememberCheckout(projectId, folder, request.url), how: 'existing' }
    }
    if (!removeIfEmpty(folder)) continue
    const failure = await clone(folder, request)
    return failure ?? { ok: true, checkout: rememberCheckout(projectId, folder, request.url), how: 'cloned' }
  }
  return failureOf(`No free folder for ${name} under ${tildify(root)}.`)
}

/**
 * The project's clone, if it belongs to the repository at this address. Null: there is none, it belongs to another
 * repository, or nobody can tell at the moment.
 */
export async function fittingCheckout(projectId: string, address: string): Promise<Checkout | null> {
  const checkout = findCheckout(projectId)
  if (!checkout) return null
  if (!hasMoved(projectId, address)) return checkout

  const env = await getShellEnv()
  const url = addressOf(address, githubRepo(address))
  const moved = { projectId, checkout, address, url, env, timeoutMs: QUICK_TIMEOUT_MS }
  const follows = await followAddress(moved).catch(() => false)
  return follows ? checkout : null
}

/** Whether the project has another address now than the one that its clone belongs to. */
const hasMoved = (projectId: string, address: string): boolean =>
  !sameRemote(knownAddress(projectId), address)

/** Whether the folder has a clone of this repository that the application has made, with at least one commit. */
async function isCloneOf(folder: string, { url, env }: CloneRequest): Promise<boolean> {
  if (!existsSync(join(folder, '.git')) || !isOwn(folder)) return false
  try {
    const handle = await open({ path: folder, display: tildify(folder) }, env)
    const { origin } = await handle.settings()
    return origin !== null && sameRemote(origin, url) && (await sha(handle, 'HEAD')) !== null
  } catch {
    return false
  }
}

/** Deletes the folder if it is empty. False: something else is there, so that no clone can be made in its place. */
function removeIfEmpty(folder: string): boolean {
  try {
    rmdirSync(folder)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}
