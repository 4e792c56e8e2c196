// The command for MCP clients that can't speak HTTP. It starts a program that connects them to the server.

import { resolve } from 'node:path'
import { config } from '../../core/config'
import { shell } from '../../core/shell'
import type { StdioCommand } from '../records'

let bridgeProgram = ''

/** The path mustn't lie within a build: clients keep it in their settings for months, and old builds are removed. */
export function setBridgeProgram(path: string): void {
  bridgeProgram = path
}

export function stdioCommand(): StdioCommand {
  const { userDataDir } = config()
  const { isPackaged, exePath } = shell().app
  return {
    // An installed application keeps its path when it is updated, so it starts the bridge itself.
    ...(isPackaged
      ? { command: exePath, args: ['mcp-bridge'] }
      : { command: process.execPath, args: [bridgeProgram] }),
    env: userDataDir ? { PLOVIN_USER_DATA_DIR: resolve(userDataDir) } : {},
  }
}
