// What the rest of the main process may use of the ways into the application from outside. Only the channels are there
// before the window is: the rest is loaded when it is first needed.

import { registerMcpServer } from './mcp-server'
import { registerRemoteSupport } from './support'

export { endRemoteSupport } from './support'

/** Once, at start-up. `bridgeProgram`: what MCP clients start that can't speak HTTP. */
export function registerMcpSupport(bridgeProgram: string): void {
  registerMcpServer(bridgeProgram)
  registerRemoteSupport()
}
