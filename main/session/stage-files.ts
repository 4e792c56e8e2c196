// The files that this computer keeps for a stage of a project, with a folder for each of its users. When the project is
// deleted, they are removed.

import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { shell } from '../core/shell'
import { getProject } from './service/projects'
import { activeUser, activeWorkspaceId, inWorkspace } from './workspace/active'

/** The extensions of the files in each folder. The first line of every file names the workspace. */
const EXTENSIONS = {
  /** What the service hasn't been told yet. */
  outbox: 'jsonl',
  /** What the user has asked a stage's agent for, until it is done. */
  steps: 'json',
  /** What agents have answered, until all is done that follows on it. */
  answers: 'json',
}

type Folder = keyof typeof EXTENSIONS

/** The name of the folder for users whose id isn't known yet. */
const NOBODY = 'nobody'

const folderPath = (folder: Folder) => join(shell().app.path('userData'), folder)
const fileName = (folder: Folder, projectId: string, stageNumber: number) =>
  `${encodeURIComponent(projectId)}-${stageNumber}.${EXTENSIONS[folder]}`

/** The file of the user whose work this is: mostly of the one who is signed in. */
export function stageFile(folder: Folder, projectId: string, stageNumber: number): string {
  const userFolder = encodeURIComponent(activeUser() || NOBODY)
  return join(folderPath(folder), userFolder, fileName(folder, projectId, stageNumber))
}

/** The files that the users of this computer have for the stage, or would have: not all of them need to be there. */
export const everyonesStageFiles = (folder: Folder, projectId: string, stageNumber: number): string[] =>
  namesIn(folderPath(folder)).map(userFolder =>
    join(folderPath(folder), userFolder, fileName(folder, projectId, stageNumber)),
  )

/** The outboxes of all users of this computer, with the id of each user. */
export function outboxFiles(): { file: string; user: string }[] {
  const folder = folderPath('outbox')
  const userFolders = namesIn(folder).filter(name => name !== NOBODY)
  return userFolders.flatMap(userFolder =>
    namesIn(join(folder, userFolder))
      .filter(name => name.endsWith('.jsonl'))
      .map(name => ({ file: join(folder, userFolder, name), user: decodeURIComponent(userFolder) })),
  )
}

/**
 * Removes what all users of this computer have of a project that was deleted. Files of another workspace stay: there, the
 * project may still exist.
 */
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

/**
 * Removes the files of projects that colleagues have deleted. `listedProjects` are those of the workspace. The list may be
 * older than a new project, so the service is asked for each project that isn't on it.
 */
export async function removeFilesOfDeleted(
  workspaceId: string | null,
  listedProjects: readonly { id: string }[],
): Promise<void> {
  const filesOfMissing = stageFiles().filter(
    ({ file, project }) =>
      !listedProjects.some(({ id }) => id === project) && workspaceOf(file) === workspaceId,
  )
  for (const project of new Set(filesOfMissing.map(({ project }) => project))) {
    await inWorkspace(workspaceId, async () => {
      const answer = await getProject(project)
      if (!answer.ok && answer.error.code === 'not_found') removeStageFiles(project)
    })
  }
}

/** All files of all users, each with the id of its project. */
function stageFiles(): { file: string; project: string }[] {
  const files: { file: string; project: string }[] = []
  for (const name of Object.keys(EXTENSIONS)) {
    const folder = folderPath(name as Folder)
    for (const userFolder of namesIn(folder)) {
      for (const file of namesIn(join(folder, userFolder))) {
        const [, project] = /^(.+)-\d+\.jsonl?$/.exec(file) ?? []
        if (project) {
          files.push({ file: join(folder, userFolder, file), project: decodeURIComponent(project) })
        }
      }
    }
  }
  return files
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** The workspace that the file's first line names. Undefined when it can't be read. */
function workspaceOf(file: string): unknown {
  try {
    const text = readFileSync(file, 'utf8').trimStart()
    const firstLine = text.split('\n', 1)[0] ?? ''
    return JSON.parse(firstLine).workspaceId
  } catch {
    return undefined
  }
}
