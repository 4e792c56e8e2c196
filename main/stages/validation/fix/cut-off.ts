// What an agent has left changed because the application was killed beside it: the next one goes on with that, and with nothing
// that is the user's.

import { settingsFile } from '../../../core/settings-file'
import type { Tree } from '../../../git'
import { projectFile } from '../../common/project-file'
import { writtenSince } from '../../common/written-since'

const fileOf = (projectId: string) =>
  settingsFile<{ users: string[] }>(projectFile('stage09', projectId, 'fixing.json'))

/** Before an agent begins. `users` are the files that were changed before. */
export const noteUsers = (projectId: string, users: string[]): void => fileOf(projectId).write({ users })

/** Whatever became of its work, it is settled. */
export const forgetUsers = (projectId: string): void => fileOf(projectId).remove()

/** Those of the changed files that a fix has left behind. */
export function leftBehind(projectId: string, { path }: Pick<Tree, 'path'>, changed: string[]): string[] {
  const { users } = fileOf(projectId).read()
  if (!Array.isArray(users)) return []
  const startedAt = Date.now() - process.uptime() * 1000
  const later = writtenSince({ path }, changed, startedAt)
  return changed.filter(file => !users.includes(file) && !later.includes(file))
}
