/** Corrects the workspace when it takes a tool for lost that works on this computer. */
import { useEffect, useEffectEvent, useRef } from 'react'
import type { IntegrationStatus } from '../../../main/integrations/records'
import { usable } from '../../ui/format'
import { useWorkspace } from '../../ui/session'

interface ToolStanding {
  /** What the workspace believes. */
  status: IntegrationStatus
  /** Whether the tool can be used on this computer, now. */
  ready: boolean
  /** Settings connect this tool, too, and the workspace may not have heard of that. */
  connectedInSettings: boolean
  /** The token here doesn't expire soon: the one that the workspace knows of must be a colleague's. */
  tokenLasts: boolean
  /** `ready` has just been found out, and nothing is going on that could change it. */
  isCertain: boolean
  test: () => void
}

/**
 * Runs one test, which tells the workspace that the tool works. It never tells the opposite: a tool that only this
 * computer lacks would be lost for everybody.
 */
export function useReconciling({
  status,
  ready,
  connectedInSettings,
  tokenLasts,
  isCertain,
  test,
}: ToolStanding) {
  const canManageIntegrations = useWorkspace().me?.permissions.canManageIntegrations === true
  const isMistaken =
    status === 'unreachable' ||
    (connectedInSettings ? !usable(status) : tokenLasts && status === 'token_expiring')
  const canCorrect = canManageIntegrations && ready && isMistaken

  const testedStatus = useRef<IntegrationStatus>(null)
  const testOnce = useEffectEvent((mistakenStatus: IntegrationStatus) => {
    if (testedStatus.current === mistakenStatus) return
    testedStatus.current = mistakenStatus
    test()
  })
  useEffect(() => {
    if (!isCertain || !canCorrect) return
    // A form that has just been saved starts a test of its own first, and this one is dropped.
    const timer = setTimeout(() => testOnce(status))
    return () => clearTimeout(timer)
  }, [isCertain, canCorrect, status])
}
