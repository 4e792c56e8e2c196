// Repositories that are made for a new project. The application may end, or the service refuse, before the project is there
// too: then the next try goes on with the repository, whose name would otherwise count as taken.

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

/** By "owner/name": since when it is being made. */
const file = settingsFile<Record<string, string | undefined>>('new-repositories.json')

/** GitHub's clock and ours may differ. */
const CLOCKS_MS = 5 * 60_000

const keyOf = (owner: string, name: string) => `${owner}/${name}`.toLowerCase()

/** Null also for one that was there before. */
async function findOurs(owner: string, name: string): Promise<Result<CreatedRepository | null>> {
  const since = file.read()[keyOf(owner, name)]
  if (!since) return ok(null)
  const found = await findRepository(owner, name)
  if (!found.ok || !found.data) return found
  return ok(Date.parse(found.data.createdAt) >= Date.parse(since) - CLOCKS_MS ? found.data : null)
}

export async function checkNewName(owner: string, name: string): Promise<Result<NameCheck>> {
  const checked = await checkName(owner, name)
  if (!checked.ok || checked.data.available) return checked
  const ours = await findOurs(owner, name)
  return ours.ok && ours.data ? ok({ available: true, reason: null }) : checked
}

export async function makeRepository(repository: NewRepository): Promise<Result<CreatedRepository>> {
  const { owner, name } = repository
  const ours = await findOurs(owner, name)
  // Begun anew now, one that was made long ago would no longer be ours.
  if (!ours.ok) return ours
  if (ours.data) return ok(ours.data)
  file.change({ [keyOf(owner, name)]: new Date().toISOString() })
  const created = await createRepository(repository)
  if (created.ok || created.error.code !== 'not_found') return created
  const { login } = await status()
  return fail(
    'not_found',
    `GitHub doesn’t let ${login ?? 'this account'} create repositories for ${owner}. Check how the owner is spelled, or connect an account that belongs to ${owner} in Settings → Repository providers.`,
    { way: { open: 'repositories' } },
  )
}

/** For whoever has no dialog to choose in. Private; without "owner/", it belongs to whom the dialog would propose. */
export async function makeNamed(asked: string, description: string): Promise<Result<CreatedRepository>> {
  const at = asked.lastIndexOf('/')
  const owner = asked.slice(0, Math.max(0, at)) || (await usualOwner())
  const name = asked.slice(at + 1)
  const checked = await checkNewName(owner, name)
  if (!checked.ok) return checked
  const { available, reason } = checked.data
  return available
    ? makeRepository({ owner, name, private: true, description })
    : fail('validation_failed', reason ?? `${asked} can’t be created on GitHub.`)
}

async function usualOwner(): Promise<string> {
  const { provider, owner } = getDefaults()
  return (provider === 'github' && owner) || ((await status()).login ?? '')
}

/** A project has it now. */
export function forgetNewRepository(fullName: string): void {
  const key = fullName.toLowerCase()
  if (file.read()[key]) file.change({ [key]: undefined })
}
