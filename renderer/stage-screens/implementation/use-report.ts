/**
 * Opens the pull request’s report by itself when it tells of a problem that the user hasn’t seen. While the user types
 * somewhere it waits, since a dialog would take the keys. The notice over the panes leads to the report meanwhile.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { usePolling, useRemembered } from '../../ui/data'
import type { LoadedStage06 } from './use-stage06'

/** How often it looks whether the user still types. */
const LOOK_MS = 1000

const isWriting = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false

export function useReport({ state, isUnavailable }: LoadedStage06, isOtherDialogOpen: boolean) {
  const { projectId, report, working } = state
  const [isOpen, setOpen] = useState(false)
  const [seenSignature, setSeenSignature] = useRemembered(`plovin:stage06-report-seen:${projectId}`)
  const hasNewProblems = Boolean(report?.problems.length) && report?.signature !== seenSignature
  const shouldOpen = hasNewProblems && !isOpen && !isOtherDialogOpen && !working?.fixing && !isUnavailable

  const openUnlessWriting = () => {
    if (!isWriting()) setOpen(true)
  }
  const openWhenWanted = useEffectEvent(() => {
    if (shouldOpen) openUnlessWriting()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: at once, and then every second
  useEffect(() => openWhenWanted(), [shouldOpen])
  usePolling(openUnlessWriting, { everyMs: LOOK_MS, isActive: shouldOpen })

  return {
    isOpen,
    open: () => setOpen(true),
    close() {
      setOpen(false)
      if (report) setSeenSignature(report.signature)
    },
  }
}
