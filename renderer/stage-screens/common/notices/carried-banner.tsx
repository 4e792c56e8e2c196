/** The notice of a stage whose approved result comes from an earlier iteration. */
import { Repeat } from 'lucide-react'
import { useState } from 'react'
import type { Stage } from '../../../../main/session/records'
import { Button, InlineAlert } from '../../../ui/kit'

/** The notices that the user has answered with “Keep”, for as long as the window is open. */
const kept = new Set<string>()

export const backlogFeedback = (iteration: number) =>
  `Include the backlog items scheduled for iteration ${iteration}`

export interface CarriedBannerProps {
  stage: Pick<Stage, 'projectId' | 'number' | 'carried'>
  artifactName: string
  busy?: boolean
  /** Runs the stage again with this feedback. */
  onRegenerate?: (feedback: string) => void
}

export function CarriedBanner({ stage, artifactName, busy = false, onRegenerate }: CarriedBannerProps) {
  const [, setAnswered] = useState(false)
  const from = stage.carried?.fromIteration
  const key = [stage.projectId, stage.number, from].join(':')
  if (from === undefined || kept.has(key)) return null
  return (
    <InlineAlert
      tone="info"
      icon={Repeat}
      actions={
        <>
          {onRegenerate && (
            <Button size="sm" disabled={busy} onClick={() => onRegenerate(backlogFeedback(from + 1))}>
              Regenerate with the backlog
            </Button>
          )}
          <Button
            size="sm"
            variant="ghost"
            onClick={() => {
              kept.add(key)
              setAnswered(true)
            }}
          >
            Keep
          </Button>
        </>
      }
    >
      Carried over from iteration {from} · {artifactName} stays approved.
    </InlineAlert>
  )
}
