// Pen.dev, a design application that agents draw in. It is installed with its two programs: the application, which
// keeps documents in memory (`app.mjs`), and the MCP server, by which agents reach it (`server.mjs`). Both really
// change documents and draw pictures of them, but there is no window: a test does here what a person would do in it.
// What a test wants of them lies beside them, so it also holds when others have started them.
//
//   const pen = installPenDev(appsDir)
//   onTestFinished(() => pen.close())

import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { addScript, installDesktopApp } from '../desktop-app'
import { readCalls } from '../log'
import { ask } from './ask.mjs'

export interface PenDevState {
  /** The path that the MCP server gives for the document on show, whatever is really there. */
  document?: string | null
  /** What the MCP server does wrong: it never answers, it doesn't reach the application, or it ends at once. */
  trouble?: 'silent' | 'unreachable' | 'ends'
  /** For how long the application refuses all sessions after one of them has closed. */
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
    /** The folder with the MCP server's program. */
    servers,
    /** Replaces all that was set before. */
    set(state: PenDevState) {
      // Renamed once it is whole: the application may be reading it.
      const file = join(folder, 'state.json')
      writeFileSync(`${file}.new`, JSON.stringify(state))
      renameSync(`${file}.new`, file)
    },
    /** Ends the application, if it was opened. What wasn't saved is lost. */
    close,
    /** Ends the application, and waits until its process is gone. */
    async quit() {
      const pid = Number(readFileSync(join(folder, 'pid'), 'utf8'))
      close()
      while (existsSync(`/proc/${pid}`)) await wait(20)
    },
    /** Runs a script in the document on show, as a person changes it by hand. Nothing is saved. */
    change: (script: string): Promise<{ text: string }> => ask(folder, 'run', { input: script }),
    /** Shows another document, or this one again; what wasn't saved in the others stays in memory. */
    open: (path: string): Promise<void> => ask(folder, 'open', { path }),
    /** Closes the document on show without saving it. */
    closeDocument: (): Promise<void> => ask(folder, 'close'),
    /** Writes the document on show into its file, or into another one, which is the document's from then on. */
    save: (path?: string): Promise<void> => ask(folder, 'save', { path }),
    /** The document on show as it is in memory, and its file's path. Rejects when the application doesn't run. */
    shown: (): Promise<{ path: string; document: { children: PenNode[]; variables?: object } }> =>
      ask(folder, 'shown'),
    /** The tools of the MCP server that were called, in order. */
    calls: () => readCalls(join(folder, 'calls.jsonl')),
  }
}
