// Tells the changes of an agent from the user's when the application was killed during a fix. Before an agent begins, the files
// that the user has changed are noted. After a kill, all other changes are the agent's, and the next agent goes on with them.

import { settingsFile } from '../../../core/settings-file'
import type { Tree } from '../../../git'
import { projectFile } from '../../common/project-file'
import { writtenSince } from '../../common/written-since'

const usersFilesFile = (projectId: string) =>
  settingsFile<{ users: string[] }>(projectFile('stage09', projectId, 'fixing.json'))

/** Call this before an agent begins. `users` are the files with changes of the user. */
export const noteUsersFiles = (projectId: string, users: string[]): void =>
  usersFilesFile(projectId).write({ users })

/** Call this when the agent's changes are committed or put aside. */
export const forgetUsersFiles = (projectId: string): void => usersFilesFile(projectId).remove()

/** The changed files that a killed fix has left behind. Files written since this start of the application are the user's. */
export function leftByKilledFix(
  projectId: string,
  { path }: Pick<Tree, 'path'>,
  changed: string[],
): string[] {
  const { users } = usersFilesFile(projectId).read()
  if (!Array.isArray(users)) return []
  const startedAt = Date.now() - process.uptime() * 1000
  const writtenLater = writtenSince({ path }, changed, startedAt)
  return changed.filter(file => !users.includes(file) && !writtenLater.includes(file))
}
