// Pen.dev as it lies in a folder of applications: a program that stays open, and the MCP server inside it. Both find
// what a test wants of them beside themselves.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { addScript, installDesktopApp } from '../desktop-app'

export interface PenDevState {
  /** The open document; null: the application shows its dashboard. */
  document?: string | null
  /** What goes wrong: nothing is said at all, the application isn't reached, or the server ends at once. */
  trouble?: 'silent' | 'unreachable' | 'ends'
}

export function installPenDev(appsDir: string) {
  const { folder, close } = installDesktopApp(appsDir, 'Pen/pen')
  const servers = join(folder, 'resources', 'app.asar.unpacked', 'out')
  mkdirSync(servers, { recursive: true })
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64'
  const server = fileURLToPath(new URL('./server.mjs', import.meta.url))
  addScript(join(servers, `mcp-server-linux-${arch}`), server)
  return {
    servers,
    set: (state: PenDevState) => writeFileSync(join(folder, 'state.json'), JSON.stringify(state)),
    close,
  }
}
