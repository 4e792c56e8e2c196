// Repositories that are made for a new project. The application may end, or the service refuse, before the project is there
// too: then the next try goes on with the repository, whose name would otherwise count as taken.

import { ok, type Result } from '../../core/result'
import { settingsFile } from '../../core/settings-file'
import {
  type CreatedRepository,
  checkName,
  createRepository,
  findRepository,
  type NameCheck,
  type NewRepository,
} from '../github/repositories'

/** By "owner/name": since when it is being made. */
const file = settingsFile<Record<string, string | undefined>>('new-repositories.json')

/** GitHub's clock and ours may differ. */
const CLOCKS_MS = 5 * 60_000

const keyOf = (owner: string, name: string) => `${owner}/${name}`.toLowerCase()

/** Null also for one that was there before. */
async function findOurs(owner: string, name: string): Promise<CreatedRepository | null> {
  const since = file.read()[keyOf(owner, name)]
  const found = since ? await findRepository(owner, name) : null
  if (!since || !found?.ok || !found.data) return null
  return Date.parse(found.data.createdAt) >= Date.parse(since) - CLOCKS_MS ? found.data : null
}

export async function checkNewName(owner: string, name: string): Promise<Result<NameCheck>> {
  const checked = await checkName(owner, name)
  const isOurs = checked.ok && !checked.data.available && (await findOurs(owner, name))
  return isOurs ? ok({ available: true, reason: null }) : checked
}

export async function makeRepository(repository: NewRepository): Promise<Result<CreatedRepository>> {
  const { owner, name } = repository
  const ours = await findOurs(owner, name)
  if (ours) return ok(ours)
  file.change({ [keyOf(owner, name)]: new Date().toISOString() })
  return createRepository(repository)
}

/** A project has it now. */
export function forgetNewRepository(fullName: string): void {
  const key = fullName.toLowerCase()
  if (file.read()[key]) file.change({ [key]: undefined })
}
