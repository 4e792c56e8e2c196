// Projects with a deployment that must be looked at should the application end before it has: its next start does so, whether
// anybody opens the project or not.

import type { Result } from '../../../core/result'
import { settingsFile } from '../../../core/settings-file'
import { activeUser, inWorkspace } from '../../../session'
import type { StageRecord } from '../record'

interface Unfinished {
  workspaceId: string | null
  userId: string | null
}

const LOOK_MS = 1000
/** After a service that couldn't be reached. */
const AGAIN_MS = 15_000
/** Nobody here can do anything about it any more. */
const GONE = ['not_found', 'forbidden']

/** `name` is the file's in the user-data folder. */
export function unfinishedDeployments(name: string) {
  const file = settingsFile<Record<string, Unfinished>>(name)

  return {
    note(
      { project, workspaceId }: Pick<StageRecord, 'project' | 'workspaceId'>,
      isUnfinished: boolean,
    ): void {
      const { [project.id]: known, ...others } = file.read()
      if (isUnfinished === Boolean(known)) return
      const all = isUnfinished ? { ...others, [project.id]: { workspaceId, userId: activeUser() } } : others
      try {
        file.write(all)
      } catch (error) {
        console.error('[plovin] An unfinished deployment can’t be noted down:', error)
      }
    },

    /** Once, at start-up. `look` is called for each project as soon as its user is there, until it has an answer. */
    lookAt(look: (projectId: string) => Promise<Result<unknown>>): void {
      const waiting = new Map(Object.entries(file.read() as Record<string, Unfinished>))
      if (!waiting.size) return
      const lookNow = async (id: string, project: Unfinished) => {
        const looked = await inWorkspace(project.workspaceId, () => look(id)).catch(() => null)
        if (looked?.ok || (looked && GONE.includes(looked.error.code))) return
        setTimeout(() => waiting.set(id, project), AGAIN_MS).unref()
      }
      setInterval(() => {
        for (const [id, project] of waiting) {
          if (project.userId !== activeUser()) continue
          waiting.delete(id)
          void lookNow(id, project)
        }
      }, LOOK_MS).unref()
    },
  }
}
