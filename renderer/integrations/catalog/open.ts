/** The way to Integrations, and back to the stage that needed a tool. */
import { useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { integrationPath } from './wording'

/** Answers a function that opens Integrations, with the details of one tool if an id is given. */
export function useOpenIntegrations() {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  return (toolId?: string | null) => void navigate(integrationPath(toolId), { state: { from: pathname } })
}

const STAGE_PATH = /^\/pipeline\/stage\/(\d+)$/

interface WayBack {
  path: string
  stage: number
}

/** The stage that sent the user to Integrations. Null: they came from another screen. */
export function useWayBack(): WayBack | null {
  const { state } = useLocation()
  // Read only once: the screen later replaces its own address, and this state with it.
  const [from] = useState(() => String((state as { from?: unknown } | null)?.from ?? ''))
  const stage = STAGE_PATH.exec(from)?.[1]
  return stage ? { path: from, stage: Number(stage) } : null
}
