/** Looks for tools on this computer, all at once: each is shown as soon as its own answer has come. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import { catalogTool, type ToolSetup } from '../../integrations/catalog'
import { ask } from '../../ui/data'
import type { Scan } from './tool-view'

export const NO_ANSWER = 'The app didn’t answer.'

export function useScans(toolIds: readonly string[]) {
  const [scans, setScans] = useState<Partial<Record<string, Scan>>>({})
  /** Each tool's newest scan: an earlier one that answers later is ignored. */
  const newestScans = useRef(new Map<string, symbol>())

  async function scanOne(toolId: string) {
    const setup = catalogTool(toolId)?.setup
    if (!setup) return

    const thisScan = Symbol()
    newestScans.current.set(toolId, thisScan)
    const show = (scan: Scan) => {
      if (newestScans.current.get(toolId) === thisScan) setScans(others => ({ ...others, [toolId]: scan }))
    }
    show('checking')
    show(await scanTool(toolId, setup))
  }
  const scanAll = () => {
    for (const toolId of toolIds) void scanOne(toolId)
  }

  const scanAllNow = useEffectEvent(scanAll)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a template with other tools has them scanned
  useEffect(() => scanAllNow(), [toolIds.join()])

  return { scans, scanOne, scanAll }
}

function scanTool(toolId: string, setup: ToolSetup): Promise<Scan> {
  const { integrations, repos } = window.plovin!
  // GitHub has no connector of its own: the whole application uses the sign-in of the repositories.
  if (toolId === 'github') return scanFrom(repos.status, ({ github }) => ({ github }))
  if (setup === 'cli') {
    return scanFrom(
      () => integrations.localStatus(toolId),
      local => ({ local }),
    )
  }
  return scanFrom(
    () => integrations.mcpStatus(toolId),
    mcp => ({ mcp }),
  )
}

async function scanFrom<T>(request: () => Promise<Result<T>>, toScan: (answer: T) => Scan): Promise<Scan> {
  const result = await ask(request, NO_ANSWER)
  return result.ok ? toScan(result.data) : { error: result.error.message }
}
