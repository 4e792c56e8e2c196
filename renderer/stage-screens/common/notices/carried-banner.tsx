/** The notice of a stage whose approved result comes from an earlier iteration. */
import { Repeat } from 'lucide-react'
import { useState } from 'react'
import type { Result } from '../../../../main/core/result'
import type { BacklogItem, Stage } from '../../../../main/session/records'
import { useAction } from '../../../ui/data'
import { Button, InlineAlert } from '../../../ui/kit'

/** The notices that the user has answered with “Keep”, as "project:stage:iteration". They are back when the window opens anew. */
const keptNotices = new Set<string>()

/** Stages refuse longer feedback. */
const MOST_CHARACTERS = 4000

/**
 * The feedback that has a stage take up backlog items. They are spelled out, since an agent can't look into the backlog: with their
 * descriptions if there is room for them, else by their titles.
 */
function backlogFeedback(
  iteration: number,
  items: readonly Pick<BacklogItem, 'kind' | 'title' | 'description'>[],
): string {
  const feedbackWith = ({ descriptions }: { descriptions: boolean }) => {
    const lines = items.map(({ kind, title, description }) =>
      [`- ${title} (${kind})`, descriptions && description].filter(Boolean).join(': '),
    )
    return [`Include the backlog items scheduled for iteration ${iteration}:`, ...lines].join('\n')
  }
  const whole = feedbackWith({ descriptions: true })
  return whole.length > MOST_CHARACTERS ? feedbackWith({ descriptions: false }) : whole
}

/** The feedback for what is scheduled for the project's current iteration. */
async function scheduledBacklog(projectId: string): Promise<Result<string>> {
  const { pipeline } = window.plovin!
  const [project, backlog] = await Promise.all([
    pipeline.getProject(projectId),
    pipeline.listBacklog(projectId),
  ])
  if (!project.ok) return project
  if (!backlog.ok) return backlog

  const { iteration } = project.data
  const items = backlog.data.filter(
    ({ status, targetIteration }) => status === 'scheduled' && targetIteration === iteration,
  )
  if (items.length) return { ok: true, data: backlogFeedback(iteration, items) }
  const message = `Nothing in the backlog is scheduled for iteration ${iteration}.`
  return { ok: false, error: { code: 'nothing_scheduled', message } }
}

interface CarriedBannerProps {
  stage: Pick<Stage, 'projectId' | 'number' | 'carried'>
  artifactName: string
  busy?: boolean
  /** Runs the stage again with this feedback. */
  onRegenerate?: (feedback: string) => void
}

export function CarriedBanner({ stage, artifactName, busy = false, onRegenerate }: CarriedBannerProps) {
  // The answer is kept outside of the component. This only draws it again.
  const [, setAnswered] = useState(false)
  const { busy: asking, error, run } = useAction<'backlog'>()
  const from = stage.carried?.fromIteration
  const key = [stage.projectId, stage.number, from].join(':')
  if (from === undefined || keptNotices.has(key)) return null
  const regenerate = async () => {
    const feedback = await run(
      'backlog',
      () => scheduledBacklog(stage.projectId),
      'Couldn’t load the backlog.',
    )
    if (feedback.ok) onRegenerate?.(feedback.data)
  }

  return (
    <InlineAlert
      tone="info"
      icon={Repeat}
      actions={
        <>
          {onRegenerate && (
            <Button size="sm" disabled={busy} loading={asking !== null} onClick={regenerate}>
              Regenerate with the backlog
            </Button>
          )}
          <Button
            size="sm"
            variant="ghost"
            onClick={() => {
              keptNotices.add(key)
              setAnswered(true)
            }}
          >
            Keep
          </Button>
        </>
      }
    >
      Carried over from iteration {from} · {artifactName} stays approved.{error && ` ${error}`}
    </InlineAlert>
  )
}
