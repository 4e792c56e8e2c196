#!/usr/bin/env node
// The program that MCP clients start when they can't speak HTTP: `node mcp-bridge.mjs`. The whole command for it stands in the
// application's settings.

import { startBridge } from './bridge.mjs'

startBridge().catch(error => {
  process.stderr.write(`${error.message}\n`)
  process.exit(1)
})
