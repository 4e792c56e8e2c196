// Finds Pen.dev on this machine: whether it is installed and running, and how its MCP server is started.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { OS } from '../../../core/platform'
import { tildify } from '../../../core/process'
import { findApp, isRunning, penDev, serverPath } from '../../../integrations'
import type { PenStatus } from '../screen-flow/records'
import { PEN_FILE } from './records'

export const penInstalled = async (): Promise<boolean> => (await findApp(penDev)) !== null

export const penRunning = (): Promise<boolean> => isRunning(penDev.app.process[OS.family])

/** The server as an agent's MCP configuration names it. Null when Pen.dev isn't installed, or has no server. */
export async function penServer(): Promise<{ type: 'stdio'; command: string; args: string[] } | null> {
  const app = await findApp(penDev)
  const command = app && (await serverPath(penDev.server, app))
  return command ? { type: 'stdio', command, args: penDev.server.args } : null
}

/** `saved`: whether the file holds what Pen.dev shows, as far as that is known. */
export async function penStatus(checkout: string | null, saved: boolean | null): Promise<PenStatus> {
  const installed = await penInstalled()
  const file = checkout && join(checkout, PEN_FILE)
  return {
    installed,
    running: installed && (await penRunning()),
    document: file && existsSync(file) ? tildify(file) : null,
    saved,
  }
}
