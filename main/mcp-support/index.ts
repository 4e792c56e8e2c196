// What the rest of the main process may use of this area: the ways in which other programs and support people reach the application.
// At the start only the channels are registered. The rest is loaded when it is first needed.

import { registerMcpServer } from './mcp-server'
import { registerRemoteSupport } from './support'

export { endRemoteSupport } from './support'

/** To call once at the start. `bridgeProgram` is the path of the program for MCP clients that can't speak HTTP. */
export function registerMcpSupport(bridgeProgram: string): void {
  registerMcpServer(bridgeProgram)
  registerRemoteSupport()
}
