// How a client that can only start a program reaches the server.

import { resolve } from 'node:path'
import { config } from '../../core/config'
import type { StdioCommand } from '../records'

let program = ''

/** Clients keep the path for months, so it isn't in a build, of which only the newest stay. */
export function setBridgeProgram(path: string): void {
  program = path
}

export function stdioCommand(): StdioCommand {
  const { userDataDir } = config()
  return {
    command: process.execPath,
    args: [program],
    env: userDataDir ? { PLOVIN_USER_DATA_DIR: resolve(userDataDir) } : {},
  }
}
