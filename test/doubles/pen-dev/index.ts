// Pen.dev as it lies in a folder of applications: a program that keeps its document in memory, and the MCP server inside
// it. Both find what a test wants of them beside themselves, also when others have started them.

import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { addScript, installDesktopApp } from '../desktop-app'
import { readCalls } from '../log'
import { ask } from './ask.mjs'

export interface PenDevState {
  /** The document that it says to have open, whatever it has. */
  document?: string | null
  /** What goes wrong: nothing is said at all, the application isn't reached, or the server ends at once. */
  trouble?: 'silent' | 'unreachable' | 'ends'
  /** For so long it refuses the scripts of all sessions after one of them has closed. */
  refuseMs?: number
}

export interface PenNode {
  id: string
  type: string
  children?: PenNode[]
  [property: string]: unknown
}

const script = (name: string) => fileURLToPath(new URL(name, import.meta.url))

export function installPenDev(appsDir: string) {
  const { folder, close } = installDesktopApp(appsDir, 'Pen/pen')
  addScript(join(folder, 'pen'), script('./app.mjs'))
  const servers = join(folder, 'resources', 'app.asar.unpacked', 'out')
  mkdirSync(servers, { recursive: true })
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64'
  addScript(join(servers, `mcp-server-linux-${arch}`), script('./server.mjs'))
  return {
    servers,
    /** In place of all that was set before. */
    set(state: PenDevState) {
      // In one step: the application may be reading it.
      const file = join(folder, 'state.json')
      writeFileSync(`${file}.new`, JSON.stringify(state))
      renameSync(`${file}.new`, file)
    },
    /** Ends the application, if it was opened. What wasn't saved is lost. */
    close,
    /** The same, over when no trace of it is left. */
    async quit() {
      const pid = Number(readFileSync(join(folder, 'pid'), 'utf8'))
      close()
      while (existsSync(`/proc/${pid}`)) await wait(20)
    },
    /** What a person does in the running application: changes the document on show, without saving it. */
    change: (script: string): Promise<{ text: string }> => ask(folder, 'run', { input: script }),
    /** Shows another document, or this one again; what wasn't saved in the others stays in memory. */
    open: (path: string): Promise<void> => ask(folder, 'open', { path }),
    /** Closes the document on show without saving it. */
    closeDocument: (): Promise<void> => ask(folder, 'close'),
    /** Writes the document on show into its file, or under another name, which it has from then on. */
    save: (path?: string): Promise<void> => ask(folder, 'save', { path }),
    shown: (): Promise<{ path: string; document: { children: PenNode[]; variables?: object } }> =>
      ask(folder, 'shown'),
    /** What sessions have asked for, in order. */
    calls: () => readCalls(join(folder, 'calls.jsonl')),
  }
}
