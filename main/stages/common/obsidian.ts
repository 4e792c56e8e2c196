// Copies of a stage's documents for the user's Obsidian vault, when the stage has that tool.

import { messageOf } from '../../core/result'
import { shell } from '../../core/shell'
import { used } from '../../integrations'
import type { Run, StageKind } from '../../session/records'
import { line } from './log'
import type { StageRecord } from './record'
import type { StageStore } from './store-types'

interface VaultDocument {
  file: string
  content: string
}

/** Null: the user has switched it off. `written` are paths in the vault. */
type ExportDocuments = (
  project: string,
  documents: VaultDocument[],
  version: string,
) => Promise<{ written: string[]; error: string | null } | null>

let exportDocuments: ExportDocuments = async () => null

/** The part that talks to Obsidian hands itself in at the start. */
export function exportDocumentsWith(write: ExportDocuments): void {
  exportDocuments = write
}

/** Nobody waits for it, and nothing fails by it: a line of the log tells how it went. */
export async function exportToVault<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  documents: VaultDocument[],
): Promise<void> {
  if (!record.stage.tools.includes('obsidian') || !documents.length) return
  const exported = await exportDocuments(record.project.name, documents, shell().app.version).catch(
    error => ({
      written: [],
      error: messageOf(error),
    }),
  )
  if (!exported) return
  const { written, error } = exported
  if (written.length) used('obsidian')
  const told = error ? `Obsidian export failed: ${error}` : `Saved to Obsidian: ${written.join(', ')}`
  store.log(record, run, [line.tool(told)])
  store.emit(record)
}
