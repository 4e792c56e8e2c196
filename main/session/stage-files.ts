// What this computer keeps on disk for a stage of a project, each of its users for themselves. It goes with the project.

import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { shell } from '../core/shell'
import { getProject } from './service/projects'
import { activeUser, activeWorkspaceId, inWorkspace } from './workspace/active'

/** What the service hasn't heard, what is left to do, and what agents have answered for it. The first line of each file names the workspace. */
const FOLDERS = { outbox: 'jsonl', steps: 'json', answers: 'json' }

type Place = [folder: keyof typeof FOLDERS, projectId: string, stageNumber: number]

const folderOf = (folder: keyof typeof FOLDERS) => join(shell().app.path('userData'), folder)
const fileName = (...[folder, projectId, stageNumber]: Place) =>
  `${encodeURIComponent(projectId)}-${stageNumber}.${FOLDERS[folder]}`

const NOBODY = 'nobody'

/** The file of the user who is signed in, or whose work this is. */
export const stageFile = (...place: Place): string =>
  join(folderOf(place[0]), encodeURIComponent(activeUser() || NOBODY), fileName(...place))

/** The files of everybody who uses this computer. Not all of them need to be there. */
export const everyonesStageFiles = (...place: Place): string[] =>
  namesIn(folderOf(place[0])).map(user => join(folderOf(place[0]), user, fileName(...place)))

/** What the service hasn't heard, with whose words they are. */
export function outboxFiles(): { file: string; user: string }[] {
  const folder = folderOf('outbox')
  const users = namesIn(folder).filter(name => name !== NOBODY)
  return users.flatMap(name =>
    namesIn(join(folder, name))
      .filter(file => file.endsWith('.jsonl'))
      .map(file => ({ file: join(folder, name, file), user: decodeURIComponent(name) })),
  )
}

/** After a project was deleted, for everybody on this computer. One that isn't there may only be in another workspace. */
export function removeStageFiles(projectId: string): void {
  const isElsewhere = (file: string) => {
    const workspace = workspaceOf(file)
    return typeof workspace === 'string' && workspace !== activeWorkspaceId()
  }
  try {
    for (const { file, project } of stageFiles()) {
      if (project === projectId && !isElsewhere(file)) rmSync(file, { force: true })
    }
  } catch (error) {
    console.error('[plovin] What is left of a deleted project can’t be removed:', error)
  }
}

/** For the projects that others have deleted. The list may be older than a project, so that the service is asked again. */
export async function removeFilesOfDeleted(
  workspaceId: string | null,
  listed: readonly { id: string }[],
): Promise<void> {
  const missing = stageFiles().filter(
    ({ file, project }) => !listed.some(({ id }) => id === project) && workspaceOf(file) === workspaceId,
  )
  for (const project of new Set(missing.map(({ project }) => project))) {
    await inWorkspace(workspaceId, async () => {
      const found = await getProject(project)
      if (!found.ok && found.error.code === 'not_found') removeStageFiles(project)
    })
  }
}

function stageFiles(): { file: string; project: string }[] {
  return Object.keys(FOLDERS).flatMap(name => {
    const folder = folderOf(name as keyof typeof FOLDERS)
    return namesIn(folder).flatMap(user =>
      namesIn(join(folder, user)).flatMap(file => {
        const [, project] = /^(.+)-\d+\.jsonl?$/.exec(file) ?? []
        return project ? { file: join(folder, user, file), project: decodeURIComponent(project) } : []
      }),
    )
  })
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Undefined: nobody knows, and it stays. */
function workspaceOf(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8').trimStart().split('\n', 1)[0] ?? '').workspaceId
  } catch {
    return undefined
  }
}
