#!/usr/bin/env node
// What MCP clients start that can't speak HTTP: `node mcp-bridge.mjs`. The application's settings give the whole command.

import { startBridge } from './bridge.mjs'

startBridge().catch(error => {
  process.stderr.write(`${error.message}\n`)
  process.exit(1)
})
