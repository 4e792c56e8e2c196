/** Counts the time that a person really spends on a stage: the window is seen and has the focus, and they do something. */
import { useEffect } from 'react'
import { useWorkspace } from '../../../ui/session'

/** How often it is looked whether somebody is there. */
const TICK_MS = 5000
/** Whoever does nothing for so long counts as gone. */
const IDLE_MS = 120_000
const REPORT_MS = 60_000
const INPUTS = ['pointermove', 'pointerdown', 'keydown', 'wheel', 'scroll']

export function useActiveTime(projectId: string, stageNumber: number | null) {
  const workspaceId = useWorkspace().me?.workspace?.id ?? null
  useEffect(() => {
    const report = window.plovin?.metrics.activity
    if (stageNumber === null || !report) return

    let lastInput = Date.now()
    let seconds = 0
    const noteInput = () => {
      lastInput = Date.now()
    }
    const tick = () => {
      const isActive = !document.hidden && document.hasFocus() && Date.now() - lastInput < IDLE_MS
      if (isActive) seconds += TICK_MS / 1000
    }
    const reportSeconds = () => {
      if (seconds) report(projectId, stageNumber, seconds, workspaceId)
      seconds = 0
    }

    const controller = new AbortController()
    for (const input of INPUTS) {
      window.addEventListener(input, noteInput, { capture: true, passive: true, signal: controller.signal })
    }
    const timers = [setInterval(tick, TICK_MS), setInterval(reportSeconds, REPORT_MS)]
    return () => {
      timers.forEach(clearInterval)
      controller.abort()
      reportSeconds()
    }
  }, [projectId, stageNumber, workspaceId])
}
