// Gives a teammate a folder to work in while it talks: a copy of the repository, or an empty folder if this computer has no clone. What it
// does there disturbs nobody, and is deleted with the folder. A teammate has the same path for a project every time, because agents find
// their earlier conversation by the path.

import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { shell } from '../../core/shell'
import { findCheckout, inWorkTree, stageTip } from '../../git'
import type { Project, Stage } from '../../session/records'

interface TalkPlace {
  teammateId: string
  /** Null: the teammate has no assignment, or its project can't be read. */
  project: Project | null
  stage: Stage | null
}

/**
 * Calls `work` with the folder, and deletes it afterwards. Once an agent was in the folder, nothing may run git there any more: the agent
 * may have changed to which repository the folder belongs.
 */
export async function inTalkCopy<T>(
  { teammateId, project, stage }: TalkPlace,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const name = ['talk', teammateId, project?.id ?? 'none'].join('-').replace(/[^\w-]/g, '_')
  const checkout = project && (await findCheckout(project.id))
  let hasBegun = false
  if (checkout && stage) {
    try {
      const tip = await stageTip({ project, stage, checkout })
      return await inWorkTree(
        checkout,
        tip,
        folder => {
          hasBegun = true
          return work(folder)
        },
        name,
      )
    } catch (error) {
      if (hasBegun) throw error
      // The documents come from the service, so the teammate can talk about them without the repository.
      console.warn(`[plovin] Talk goes on without the repository: ${(error as Error).message}`)
    }
  }

  const folder = join(shell().app.path('userData'), 'talk', name)
  const clear = () => rm(folder, { recursive: true, force: true, maxRetries: 5 })
  await clear()
  await mkdir(folder, { recursive: true })
  try {
    return await work(folder)
  } finally {
    await clear().catch(() => {})
  }
}
