// Copies a stage's documents into the user's Obsidian vault, when that is among the stage's tools.

import { messageOf } from '../../core/result'
import { shell } from '../../core/shell'
import { noteSuccessfulUse } from '../../integrations'
import type { Run, StageKind } from '../../session/records'
import { line } from './log'
import type { StageRecord } from './record'
import type { StageStore } from './store-types'

interface VaultDocument {
  file: string
  content: string
}

/** Writes the documents into the vault. `written` are their paths there. Null: the user has switched the export off. */
type ExportDocuments = (
  project: string,
  documents: VaultDocument[],
  version: string,
) => Promise<{ written: string[]; error: string | null } | null>

let exportDocuments: ExportDocuments = async () => null

/** The connector for Obsidian registers itself here when the application starts. */
export function exportDocumentsWith(write: ExportDocuments): void {
  exportDocuments = write
}

/** Never fails, so that nobody has to wait for it. A line in the run's log tells how it went. */
export async function exportToVault<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  run: Run,
  documents: VaultDocument[],
): Promise<void> {
  if (!record.stage.tools.includes('obsidian') || !documents.length) return
  const { version } = shell().app
  const exported = await exportDocuments(record.project.name, documents, version).catch(error => ({
    written: [],
    error: messageOf(error),
  }))
  if (!exported) return
  const { written, error } = exported
  if (written.length) noteSuccessfulUse('obsidian')
  const outcome = error ? `Obsidian export failed: ${error}` : `Saved to Obsidian: ${written.join(', ')}`
  store.log(record, run, [line.tool(outcome)])
  store.emit(record)
}
