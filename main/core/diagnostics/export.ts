// Saves a copy of the log where the user chooses.

import { appendFileSync, copyFileSync, mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { ShellWindow } from '../../shell/types'
import { DiagnosticsChannels } from '../bridge/diagnostics'
import { handle } from '../bridge/handlers'
import { tildify } from '../process/text'
import { fail, ok, type Result } from '../result'
import { shell } from '../shell'
import { diagnosticsFile, flushDiagnostics } from './active'
import { LOG_FILE } from './log'

export const registerDiagnosticsHandlers = (): void => handle(DiagnosticsChannels.exportLogs, exportLogs)

/** Answers the path of the copy, as people read it. Null: the user has closed the dialog without a choice. */
export async function exportLogs(window: ShellWindow | null = null): Promise<Result<string | null>> {
  const { app, dialogs, system } = shell()
  flushDiagnostics()
  const source = diagnosticsFile() ?? join(app.path('userData'), 'logs', LOG_FILE)
  const name = defaultExportName()
  try {
    const path = await dialogs.save(
      {
        title: 'Export client logs',
        button: 'Save',
        path: join(app.path('downloads'), name),
        filters: [{ name: 'JSON Lines', extensions: ['jsonl'] }],
      },
      window,
    )
    if (!path) return ok(null)

    // Nothing may have been logged yet: then the copy is an empty file.
    mkdirSync(dirname(source), { recursive: true })
    appendFileSync(source, '', { mode: 0o600 })
    if (resolve(path) !== resolve(source)) copyFileSync(source, path)
    // The copy is there, whether or not a file manager can show it.
    await system.reveal(path).catch(() => {})
    return ok(tildify(path))
  } catch (error) {
    return fail('save_failed', `Couldn’t save ${name}: ${(error as Error).message}`)
  }
}

export function defaultExportName(time = new Date(), version = shell().app.version): string {
  const stamp = time.toISOString().replace(/[-:]/g, '').replace('T', '-').slice(0, 15)
  return `plovin-arbenza-${version.replace(/[^\w.-]+/g, '-') || 'dev'}-logs-${stamp}.jsonl`
}
