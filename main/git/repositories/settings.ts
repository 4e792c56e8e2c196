// Keeps the user's settings for repositories: the defaults for branches and pull requests, and the folder for clones.

import { accessSync, constants, mkdirSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, parse, resolve } from 'node:path'
import { tildify } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import type { RepositoryDefaults } from '../checkout-types'
import type { CloneFolder, GitSshServer } from './records'

interface RepositoriesFile {
  /**
   * May lack fields, also ones added to the type later; getDefaults fills the gaps from DEFAULTS.
   */
  defaults: Partial<RepositoryDefaults>
  cloneRoot: string
  /** The user's own git server, which ssh-server.ts sets up. */
  ssh: GitSshServer | null
}

export const repositoriesFile = settingsFile<RepositoriesFile>('repositories.json')

const DEFAULTS: RepositoryDefaults = {
  provider: null,
  owner: null,
  cloneProtocol: 'https',
  branchPattern: 'plovin/stage-{stage}-{slug}',
  draftPullRequests: true,
  requireGreenChecks: true,
  deleteBranchAfterMerge: false,
}

/** What git allows in no branch name. */
const NOT_IN_BRANCHES = /\s|\.\.|[~^:?*[\\]|@\{/

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/**
 * Saved fields win over DEFAULTS, and the result is a new object, so a caller that changes it
 * leaves DEFAULTS alone.
 */
export const getDefaults = (): RepositoryDefaults => ({ ...DEFAULTS, ...repositoriesFile.read().defaults })

export function saveDefaults(raw: unknown): Result<RepositoryDefaults> {
  // With null or undefined as input, the pattern below comes out empty and is refused, instead of
  // a throw here.
  const input = (raw ?? {}) as Record<keyof RepositoryDefaults, unknown>
  const branchPattern = textOf(input.branchPattern)
  // The placeholders are taken out first, so only the fixed text is tested:
  // "plovin/stage-{stage}-{slug}" is checked as "plovin/stage--" and passes, while "my
  // work/{slug}" fails for its blank.
  if (!branchPattern || NOT_IN_BRANCHES.test(branchPattern.replace(/\{(?:stage|slug)\}/g, ''))) {
    return fail('validation_failed', 'The branch name pattern isn’t a valid git branch name.')
  }
  // Replaces the saved defaults as a whole. A switch missing from the input is saved as false,
  // even where DEFAULTS has true, so callers must send all fields.
  const defaults: RepositoryDefaults = {
    provider: input.provider === 'github' || input.provider === 'ssh' ? input.provider : null,
    owner: textOf(input.owner) || null,
    cloneProtocol: input.cloneProtocol === 'ssh' ? 'ssh' : 'https',
    branchPattern,
    draftPullRequests: Boolean(input.draftPullRequests),
    requireGreenChecks: Boolean(input.requireGreenChecks),
    deleteBranchAfterMerge: Boolean(input.deleteBranchAfterMerge),
  }
  repositoriesFile.change({ defaults })
  return ok(defaults)
}

/** The folder for clones. */
export function getCloneRoot(): string {
  const { cloneRoot } = repositoriesFile.read()
  // A missing or relative path in the file counts as not set.
  return typeof cloneRoot === 'string' && isAbsolute(cloneRoot) ? cloneRoot : join(homedir(), 'Plovin')
}

export async function cloneFolder(): Promise<CloneFolder> {
  const path = getCloneRoot()
  return { path, display: tildify(path), freeBytes: await freeBytes(path) }
}

export async function setCloneRoot(raw: unknown): Promise<Result<CloneFolder>> {
  const refuse = (message: string) => fail('validation_failed', message)
  // Only a "~" alone or before a slash means the home folder: "~/code" is expanded, but "~code"
  // stays as typed and is refused as not absolute.
  const typed = textOf(raw).replace(/^~(?=$|\/)/, homedir())
  if (!isAbsolute(typed)) return refuse('Choose an absolute folder path.')
  // Drops trailing slashes and ".." parts, so that "~/" or "~/code/.." is still recognised as the
  // home folder below.
  const path = resolve(typed)
  if (path === parse(path).root || path === homedir()) {
    return refuse('Choose a folder of its own, not the disk or your home folder.')
  }
  // Comes before the save, so a refused folder leaves the earlier setting in place.
  const problem = ensureWritable(path)
  if (problem) return refuse(problem)
  repositoriesFile.change({ cloneRoot: path })
  return ok(await cloneFolder())
}

/** Makes the folder if it is missing. Gives why nothing can be written there, or null when all is well. */
export function ensureWritable(path: string): string | null {
  try {
    mkdirSync(path, { recursive: true })
    accessSync(path, constants.W_OK)
    return null
  } catch {
    return `Plovin can’t write to ${tildify(path)}. Choose another folder.`
  }
}

/** Free space on the folder's disk. The folder needn't exist yet. */
async function freeBytes(path: string): Promise<number | null> {
  try {
    const { bavail, bsize } = await statfs(path)
    return bavail * bsize
  } catch {
    // A failed look-up moves one folder up: for a missing "/data/clones", "/data" is asked next.
    // The root is its own parent, which ends the climb with null.
    const above = dirname(path)
    return above === path ? null : freeBytes(above)
  }
}
