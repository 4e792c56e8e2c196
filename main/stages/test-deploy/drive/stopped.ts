// Projects whose live version a deployment has stopped to make room for the next one. Should the application end before there
// is one that answers, its next start brings the live version back, whether anybody looks at the project or not.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../core/replace-file'
import { shell } from '../../../core/shell'
import { activeUser, inWorkspace } from '../../../session'
import { isObject, parseJson } from '../../common/text'
import type { Stage08Memory } from '../memory'

interface Stopped {
  workspaceId: string | null
  userId: string | null
}

const LOOK_MS = 1000

const file = () => join(shell().app.path('userData'), 'stage08', 'stopped.json')

function read(): Record<string, Stopped> {
  try {
    const all = parseJson(readFileSync(file(), 'utf8'))
    return isObject(all) ? (all as unknown as Record<string, Stopped>) : {}
  } catch {
    return {}
  }
}

export function noteStopped(
  { project, workspaceId }: Pick<Stage08Memory, 'project' | 'workspaceId'>,
  isStopped: boolean,
): void {
  const { [project.id]: known, ...others } = read()
  if (isStopped === Boolean(known)) return
  const all = isStopped ? { ...others, [project.id]: { workspaceId, userId: activeUser() } } : others
  try {
    mkdirSync(dirname(file()), { recursive: true })
    replaceFile(file(), JSON.stringify(all), 0o600)
  } catch (error) {
    console.error('[plovin] What a deployment has stopped can’t be noted down:', error)
  }
}

/** Once, at start-up. `look` is called for each project as soon as its user is there. */
export function lookAtStopped(look: (projectId: string) => Promise<unknown>): void {
  const waiting = new Map(Object.entries(read()))
  if (!waiting.size) return
  const timer = setInterval(() => {
    for (const [id, { workspaceId, userId }] of waiting) {
      if (userId !== activeUser()) continue
      waiting.delete(id)
      inWorkspace(workspaceId, () => look(id)).catch(() => {})
    }
    if (!waiting.size) clearInterval(timer)
  }, LOOK_MS).unref()
}
