// What this computer keeps of a stage's work until it is done, so that it outlives whatever ends the application.

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { stageFile } from '../../session'
import type { StageRecord } from './record'

type Folder = Exclude<Parameters<typeof stageFile>[0], 'outbox'>

export function keptFile<T extends object>(folder: Folder, { project, stage, workspaceId }: StageRecord) {
  const path = stageFile(folder, project.id, stage.number)
  return {
    path,
    /** Null when there is none, or a damaged one. */
    read(): T | null {
      try {
        return JSON.parse(readFileSync(path, 'utf8'))
      } catch {
        return null
      }
    },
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
        // Windows refuses it while a virus scanner looks at the file, and only with `recursive` it is tried again.
        rmSync(path, { force: true, recursive: true, maxRetries: 3 })
      } catch (error) {
        console.error(`[plovin] ${path} can’t be removed:`, error)
      }
    },
  }
}
