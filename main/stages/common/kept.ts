// Files in which this computer keeps a stage's unfinished work: what the user has asked for, and what agents have
// answered. So nothing of it is lost when the application ends before the work is done.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { stageFile } from '../../session'
import type { StageRecord } from './record'

/** The folder of the user-data folder that the file lies in. */
type Folder = Exclude<Parameters<typeof stageFile>[0], 'outbox'>

export function keptFile<T extends object>(folder: Folder, { project, stage, workspaceId }: StageRecord) {
  const path = stageFile(folder, project.id, stage.number)
  return {
    path,
    /** Null: there is no file, or a damaged one. */
    read(): T | null {
      try {
        return JSON.parse(readFileSync(path, 'utf8'))
      } catch {
        return null
      }
    },
    /** The workspace is written along, since a project that is deleted in one may still exist in another. */
    write(content: T): void {
      try {
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
        replaceFile(path, JSON.stringify({ ...content, workspaceId }), { mode: 0o600 })
      } catch (error) {
        console.error(`[plovin] ${path} can’t be written:`, error)
      }
    },
    remove(): void {
      try {
        // Windows refuses while a virus scanner looks at the file. `maxRetries` helps, but only together with `recursive`.
        rmSync(path, { force: true, recursive: true, maxRetries: 3 })
      } catch (error) {
        console.error(`[plovin] ${path} can’t be removed:`, error)
      }
    },
  }
}
