// Notes on disk which projects have a deployment under way. When the application ends before the deployment, its next
// start looks after it, whether anybody opens the project or not.

import type { Result } from '../../../core/result'
import { settingsFile } from '../../../core/settings-file'
import { activeUser, inWorkspace } from '../../../session'
import type { StageRecord } from '../record'

interface Unfinished {
  workspaceId: string | null
  userId: string | null
}

/** How often to see whether the project's user has signed in. */
const LOOK_MS = 1000
/** When the service couldn't be reached, the next attempt comes after this time. */
const AGAIN_MS = 15_000
/** Codes that say that the project is none of this user's business any more. */
const GONE = ['not_found', 'forbidden']

/** `name` is the name of the file in the user-data folder. */
export function unfinishedDeployments(name: string) {
  const file = settingsFile<Record<string, Unfinished>>(name)

  return {
    /** Notes that the project has a deployment under way, or has none any more. */
    note(
      { project, workspaceId }: Pick<StageRecord, 'project' | 'workspaceId'>,
      { isUnfinished }: { isUnfinished: boolean },
    ): void {
      const { [project.id]: noted, ...others } = file.read()
      if (isUnfinished === Boolean(noted)) return
      const all = isUnfinished ? { ...others, [project.id]: { workspaceId, userId: activeUser() } } : others
      try {
        file.write(all)
      } catch (error) {
        console.error('[plovin] An unfinished deployment can’t be noted down:', error)
      }
    },

    /**
     * Called once, when the application starts. It calls `look` for each noted project as soon as the project's user is
     * signed in, and again until that has an answer.
     */
    lookAt(look: (projectId: string) => Promise<Result<unknown>>): void {
      const unseen = new Map(Object.entries(file.read() as Record<string, Unfinished>))
      if (!unseen.size) return
      const lookNow = async (id: string, project: Unfinished) => {
        const looked = await inWorkspace(project.workspaceId, () => look(id)).catch(() => null)
        if (looked?.ok || (looked && GONE.includes(looked.error.code))) return
        setTimeout(() => unseen.set(id, project), AGAIN_MS).unref()
      }
      setInterval(() => {
        for (const [id, project] of unseen) {
          if (project.userId !== activeUser()) continue
          unseen.delete(id)
          void lookNow(id, project)
        }
      }, LOOK_MS).unref()
    },
  }
}
