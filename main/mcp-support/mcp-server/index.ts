// The channels of the application's own MCP server, and when it starts and stops.

export function registerMcpServer(): void {}
