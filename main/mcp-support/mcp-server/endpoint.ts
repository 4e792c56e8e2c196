// The file in which the bridge program finds the server's address and token. It only exists while the server runs.

import { settingsFile } from '../../core/settings-file'

interface Endpoint {
  url: string
  port: number
  token: string
}

const endpointFile = settingsFile<Endpoint>('mcp-endpoint.json')

export const readEndpoint = endpointFile.read

/** A failure is no reason to stop: other clients know the address from their settings. */
export function writeEndpoint(endpoint: Endpoint): void {
  try {
    endpointFile.write(endpoint)
  } catch (error) {
    console.warn('[plovin] The MCP server’s address couldn’t be saved:', error)
  }
}

export function removeEndpoint(): void {
  try {
    endpointFile.remove()
  } catch {
    // The bridge finds out by itself that nobody answers there.
  }
}
