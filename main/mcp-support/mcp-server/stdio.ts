// How a client that can only start a program reaches the server.

import { resolve } from 'node:path'
import { config } from '../../core/config'
import { shell } from '../../core/shell'
import type { StdioCommand } from '../records'

let program = ''

/** Clients keep the path for months, so it isn't in a build, of which only the newest stay. */
export function setBridgeProgram(path: string): void {
  program = path
}

export function stdioCommand(): StdioCommand {
  const { userDataDir } = config()
  const { isPackaged, exePath } = shell().app
  return {
    // What an installation starts outlives its versions.
    ...(isPackaged
      ? { command: exePath, args: ['mcp-bridge'] }
      : { command: process.execPath, args: [program] }),
    env: userDataDir ? { PLOVIN_USER_DATA_DIR: resolve(userDataDir) } : {},
  }
}
