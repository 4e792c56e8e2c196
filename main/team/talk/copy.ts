// Where a teammate works while it talks: a copy of the repository, or an empty folder where there is none on this computer. Whatever
// it does there disturbs nobody, and goes with the copy. Each teammate has the same place for a project every time, by
// which agents find their conversation again.

import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { shell } from '../../core/shell'
import { findCheckout, inWorkTree, stageTip } from '../../git'
import type { Project, Stage } from '../../session/records'

interface TalkPlace {
  teammateId: string
  project: Project | null
  stage: Stage | null
}

/** Nothing may run git in the copy once an agent was there: what it then belongs to is the agent's word. */
export async function inTalkCopy<T>(
  { teammateId, project, stage }: TalkPlace,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const name = ['talk', teammateId, project?.id ?? 'none'].join('-').replace(/[^\w-]/g, '_')
  const checkout = project && (await findCheckout(project.id))
  let begun = false
  if (checkout && stage) {
    try {
      const tip = await stageTip({ project, stage, checkout })
      return await inWorkTree(
        checkout,
        tip,
        folder => {
          begun = true
          return work(folder)
        },
        name,
      )
    } catch (error) {
      if (begun) throw error
      // The documents come from the service: they can be talked about all the same.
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
