// Gets a project its checkout: the one it has, one that the application has made for another project, or a new one.

import { existsSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Env } from '../../core/platform'
import { getShellEnv, tildify } from '../../core/process'
import { openCheckout } from '../checkout/open'
import { serialized } from '../checkout/queue'
import {
  type Checkout,
  type EnsureCheckoutOptions,
  type EnsuredCheckout,
  GITHUB_HOST,
} from '../checkout-types'
import { messageOf } from '../commands/git-error'
import { gitProgram } from '../commands/git-program'
import { originOf } from '../commands/origin-of'
import { sha } from '../commands/sha'
import { githubRepo, repoFolderName, sameRemote } from './addresses'
import { findCheckout, isOwn, knownAddress, rememberAddress, rememberCheckout } from './checkouts'
import { CANCELED, type CloneRequest, clone, failed } from './clone'
import { followAddress } from './follow-address'
import { keepLogin } from './logins'
import { gitToken } from './remote-env'
import { getCloneRoot, getDefaults, makeWritable } from './settings'

const MOST_FOLDERS = 49
/** Nobody looks at an empty screen for longer because a new address doesn't answer. */
const LOOK_MS = 8000

export async function ensureCheckout(
  projectId: string,
  given: string,
  env: Env,
  options: EnsureCheckoutOptions = {},
): Promise<EnsuredCheckout> {
  const known = findCheckout(projectId)
  if (known && !(await hasMoved(projectId, known, given, env))) {
    return { ok: true, checkout: known, how: 'existing' }
  }
  const program = await gitProgram(env)
  if (!program.ok) return failed(program.error.message)
  const kept = await keepLogin(given)
  if (!kept.ok) return failed(kept.error.message)
  const repository = kept.data
  const github = githubRepo(repository)
  const url = addressOf(repository, github)
  if (github && url.startsWith('https:') && !(await gitToken())) {
    return {
      ...failed('Connect GitHub in Settings → Repository providers so Plovin can clone the repository.'),
      way: { open: 'repositories' },
    }
  }
  if (known) {
    const moved = { projectId, checkout: known, address: repository, url, env }
    const follows = await followAddress(moved).catch(messageOf)
    if (typeof follows === 'string' && isSureToHaveMoved(projectId)) {
      return { ...failed(follows), way: { open: 'address' } }
    }
    if (follows) return { ok: true, checkout: known, how: 'existing' }
  }
  const root = getCloneRoot()
  const problem = makeWritable(root)
  if (problem) return failed(problem)

  const request = { ...options, bin: program.data, env, github, url }
  const name = repoFolderName(repository)
  // Two projects that want the same repository at the same moment get the same clone.
  let waiting = true
  const turn = serialized(`clone ${join(root, name)}`, () => {
    waiting = false
    return findOrClone(projectId, root, name, request)
  })
  const canceled = new Promise<EnsuredCheckout>(resolve =>
    options.signal?.addEventListener('abort', () => waiting && resolve(failed(CANCELED)), { once: true }),
  )
  return Promise.race([turn, canceled]).catch(error => failed(messageOf(error)))
}

function addressOf(repository: string, github: string | null): string {
  if (!github) return repository.trim()
  return getDefaults().cloneProtocol === 'ssh'
    ? `git@${GITHUB_HOST}:${github}.git`
    : `https://${GITHUB_HOST}/${github}.git`
}

async function findOrClone(
  projectId: string,
  root: string,
  name: string,
  request: CloneRequest,
): Promise<EnsuredCheckout> {
  for (let number = 1; number <= MOST_FOLDERS; number++) {
    const folder = join(root, number === 1 ? name : `${name}-${number}`)
    if (await holds(folder, request)) {
      return { ok: true, checkout: rememberCheckout(projectId, folder, request.url), how: 'existing' }
    }
    if (!isFree(folder)) continue
    const failure = await clone(folder, request)
    return failure ?? { ok: true, checkout: rememberCheckout(projectId, folder, request.url), how: 'cloned' }
  }
  return failed(`No free folder for ${name} under ${tildify(root)}.`)
}

/** The clone that is here already. Null also for one of what the project's address said before, and while nobody can tell. */
export async function fittingCheckout(projectId: string, given: string): Promise<Checkout | null> {
  const known = findCheckout(projectId)
  if (!known) return null
  const env = await getShellEnv()
  if (!(await hasMoved(projectId, known, given, env))) return known
  const url = addressOf(given, githubRepo(given))
  const moved = { projectId, checkout: known, address: given, url, env, timeoutMs: LOOK_MS }
  return (await followAddress(moved).catch(() => !isSureToHaveMoved(projectId))) ? known : null
}

/** The project's repository has another address now than the one that its clone here is of. */
async function hasMoved(projectId: string, { path }: Checkout, address: string, env: Env): Promise<boolean> {
  const written = knownAddress(projectId)
  const known = written ?? (await originOf(path, env).catch(() => null))
  if (known === null) return false
  const isSame = sameRemote(known, address)
  if (isSame && written === null) rememberAddress(projectId, address)
  return !isSame
}

/** What an earlier version has cloned may as well have got another way to the same place from the user. */
const isSureToHaveMoved = (projectId: string): boolean => knownAddress(projectId) !== null

/** A clone of the same repository that the application has made, with something in it. */
async function holds(folder: string, { url, env }: CloneRequest): Promise<boolean> {
  if (!existsSync(join(folder, '.git')) || !isOwn(folder)) return false
  try {
    const handle = await openCheckout({ path: folder, display: tildify(folder) }, env)
    const { origin } = await handle.settings()
    return origin !== null && sameRemote(origin, url) && (await sha(handle, 'HEAD')) !== null
  } catch {
    return false
  }
}

/** Not there, or empty. */
function isFree(folder: string): boolean {
  try {
    rmdirSync(folder)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}
