/** The plugin that serves a vault to Plovin. */
export const PLUGIN = 'Local REST API with MCP'

export const PLUGIN_PAGE = 'https://community.obsidian.md/plugins/obsidian-local-rest-api'
