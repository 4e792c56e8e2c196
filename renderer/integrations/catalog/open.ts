/** The way to Integrations, and back to the stage that needed a tool. */
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { integrationPath } from './wording'

/** Without a tool: to the list of them. */
export function useOpenIntegrations() {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  return (toolId?: string | null) => void navigate(integrationPath(toolId), { state: { from: pathname } })
}

const STAGE = /^\/pipeline\/stage\/(\d+)$/

interface WayBack {
  path: string
  stage: number
}

/** Null for whoever didn’t come from a stage. */
export function useWayBack(): WayBack | null {
  const { state } = useLocation()
  // The screen changes its own address meanwhile.
  const [from] = useState(() => String((state as { from?: unknown } | null)?.from ?? ''))
  const stage = STAGE.exec(from)?.[1]
  return stage ? { path: from, stage: Number(stage) } : null
}
