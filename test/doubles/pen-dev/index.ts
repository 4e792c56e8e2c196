// Pen.dev as it lies in a folder of applications: a program that stays open, and the MCP server inside it. Both find
// what a test wants of them beside themselves.

import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export interface PenDevState {
  /** The open document; null: the application shows its dashboard. */
  document?: string | null
  /** What goes wrong: nothing is said at all, the application isn't reached, or the server ends at once. */
  trouble?: 'silent' | 'unreachable' | 'ends'
}

export function installPenDev(appsDir: string) {
  const folder = join(appsDir, 'Pen')
  const servers = join(folder, 'resources', 'app.asar.unpacked', 'out')
  mkdirSync(servers, { recursive: true })
  const addProgram = (file: string, script: string) => {
    const path = fileURLToPath(new URL(script, import.meta.url))
    writeFileSync(file, `#!/bin/sh\nexec '${process.execPath}' '${path}' "$0" "$@"\n`)
    chmodSync(file, 0o755)
  }
  addProgram(join(folder, 'pen'), './app.mjs')
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64'
  addProgram(join(servers, `mcp-server-linux-${arch}`), './server.mjs')
  return {
    servers,
    set: (state: PenDevState) => writeFileSync(join(folder, 'state.json'), JSON.stringify(state)),
    /** Ends the application, if it was opened. */
    close() {
      const file = join(folder, 'pid')
      if (existsSync(file)) process.kill(Number(readFileSync(file, 'utf8')))
    },
  }
}
