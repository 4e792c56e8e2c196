// Creates repositories for new projects. The application may end, or the service refuse, before the project exists as
// well. The next try then uses the repository that is there: else its name would count as taken.

import { fail, ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import { status } from '../github/connection'
import {
  type CreatedRepository,
  checkName,
  createRepository,
  findRepository,
  type NameCheck,
  type NewRepository,
} from '../github/repositories'
import { getDefaults } from './settings'

/** Repositories without a project yet, by "owner/name": when the application began to create each. */
const startedFile = settingsFile<Record<string, string | undefined>>('new-repositories.json')

/** GitHub's clock may differ from this computer's by so much. */
const CLOCK_TOLERANCE_MS = 5 * 60_000

const keyOf = (owner: string, name: string) => `${owner}/${name}`.toLowerCase()

/**
 * A repository that the application has made, and that has no project yet. Null: there is none of this name, or it is
 * older.
 */
async function findUnused(owner: string, name: string): Promise<Result<CreatedRepository | null>> {
  const since = startedFile.read()[keyOf(owner, name)]
  if (!since) return ok(null)
  const found = await findRepository(owner, name)
  if (!found.ok || !found.data) return found
  const isNewEnough = Date.parse(found.data.createdAt) >= Date.parse(since) - CLOCK_TOLERANCE_MS
  return ok(isNewEnough ? found.data : null)
}

/** Whether a new project's repository can have this name. */
export async function checkNewName(owner: string, name: string): Promise<Result<NameCheck>> {
  const checked = await checkName(owner, name)
  if (!checked.ok || checked.data.available) return checked
  const unused = await findUnused(owner, name)
  return unused.ok && unused.data ? ok({ available: true, reason: null }) : checked
}

export async function makeRepository(repository: NewRepository): Promise<Result<CreatedRepository>> {
  const { owner, name } = repository
  const unused = await findUnused(owner, name)
  // Going on after a failure would set a new time, and an existing repository would then count as older.
  if (!unused.ok) return unused
  if (unused.data) return ok(unused.data)

  startedFile.change({ [keyOf(owner, name)]: new Date().toISOString() })
  const created = await createRepository(repository)
  if (created.ok || created.error.code !== 'not_found') return created
  const { login } = await status()
  return fail(
    'not_found',
    `GitHub doesn’t let ${login ?? 'this account'} create repositories for ${owner}. Check how the owner is spelled, or connect an account that belongs to ${owner} in Settings → Repository providers.`,
    { way: { open: 'repositories' } },
  )
}

/**
 * Creates a private repository, called "name" or "owner/name". Without an owner, it belongs to the one that the dialog
 * would propose. For requests that come without a dialog.
 */
export async function makeRepositoryNamed(
  fullName: string,
  description: string,
): Promise<Result<CreatedRepository>> {
  const slash = fullName.lastIndexOf('/')
  const owner = fullName.slice(0, Math.max(0, slash)) || (await usualOwner())
  const name = fullName.slice(slash + 1)

  const checked = await checkNewName(owner, name)
  if (!checked.ok) return checked
  const { available, reason } = checked.data
  return available
    ? makeRepository({ owner, name, private: true, description })
    : fail('validation_failed', reason ?? `${fullName} can’t be created on GitHub.`)
}

async function usualOwner(): Promise<string> {
  const { provider, owner } = getDefaults()
  return (provider === 'github' && owner) || ((await status()).login ?? '')
}

/** Called when a project has the repository. */
export function forgetNewRepository(fullName: string): void {
  const key = fullName.toLowerCase()
  if (startedFile.read()[key]) startedFile.change({ [key]: undefined })
}
