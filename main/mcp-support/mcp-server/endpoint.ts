// The file that tells the stdio bridge where the server is. It is there only while the server runs.

import { settingsFile } from '../../core/settings-file'

interface Endpoint {
  url: string
  port: number
  token: string
}

const file = settingsFile<Endpoint>('mcp-endpoint.json')

export const readEndpoint = file.read

/** Without it, only clients that start the bridge don't get through. */
export function writeEndpoint(endpoint: Endpoint): void {
  try {
    file.write(endpoint)
  } catch (error) {
    console.warn('[plovin] The MCP server’s address couldn’t be saved:', error)
  }
}

export function removeEndpoint(): void {
  try {
    file.remove()
  } catch {
    // Nobody answers there any more, which is what the bridge finds out.
  }
}
