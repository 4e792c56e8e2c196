/** Looks for tools on this computer, all at once: each is known as soon as its own answer has come. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import { catalogTool, type ToolSetup } from '../../integrations/catalog'
import { ask } from '../../ui/data'
import type { Scan } from './tool-view'

export const NO_ANSWER = 'The app didn’t answer.'

export function useScans(toolIds: readonly string[]) {
  const [scans, setScans] = useState<Partial<Record<string, Scan>>>({})
  const newest = useRef(new Map<string, symbol>())

  async function scanOne(toolId: string) {
    const setup = catalogTool(toolId)?.setup
    if (!setup) return
    const own = Symbol()
    newest.current.set(toolId, own)
    const show = (scan: Scan) => {
      if (newest.current.get(toolId) === own) setScans(last => ({ ...last, [toolId]: scan }))
    }
    show('checking')
    show(await look(toolId, setup))
  }
  const scanAll = () => {
    for (const toolId of toolIds) void scanOne(toolId)
  }

  const first = useEffectEvent(scanAll)
  // biome-ignore lint/correctness/useExhaustiveDependencies: other tools are looked for anew
  useEffect(() => first(), [toolIds.join()])

  return { scans, scanOne, scanAll }
}

function look(toolId: string, setup: ToolSetup): Promise<Scan> {
  const { integrations, repos } = window.plovin!
  // The whole application has one sign-in to GitHub.
  if (toolId === 'github') return found(repos.status, ({ github }) => ({ github }))
  return setup === 'cli'
    ? found(
        () => integrations.localStatus(toolId),
        local => ({ local }),
      )
    : found(
        () => integrations.mcpStatus(toolId),
        mcp => ({ mcp }),
      )
}

async function found<T>(request: () => Promise<Result<T>>, as: (answer: T) => Scan): Promise<Scan> {
  const result = await ask(request, NO_ANSWER)
  return result.ok ? as(result.data) : { error: result.error.message }
}
