/**
 * The pull request’s report opens by itself when it tells of a problem that the user hasn’t seen. It never takes the
 * keys from somebody who writes: then it waits, and the notice leads to it.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { usePolling, useRemembered } from '../../ui/data'
import type { LoadedStage06 } from './use-stage06'

const ASK_MS = 1000

const writes = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false

export function useReport({ state, held }: LoadedStage06, otherDialog: boolean) {
  const { projectId, report, working } = state
  const [isOpen, setOpen] = useState(false)
  const [seen, setSeen] = useRemembered(`plovin:stage06-report-seen:${projectId}`)
  const news = Boolean(report?.problems.length) && report?.signature !== seen
  const wanted = news && !isOpen && !otherDialog && !working?.fixing && !held

  const openUnlessWriting = () => {
    if (!writes()) setOpen(true)
  }
  const look = useEffectEvent(() => {
    if (wanted) openUnlessWriting()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: at once, and then every second
  useEffect(() => look(), [wanted])
  usePolling(openUnlessWriting, { everyMs: ASK_MS, isActive: wanted })

  return {
    isOpen,
    open: () => setOpen(true),
    close() {
      setOpen(false)
      if (report) setSeen(report.signature)
    },
  }
}
