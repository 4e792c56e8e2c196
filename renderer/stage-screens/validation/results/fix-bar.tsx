/** The bar under the results that has the agent fix what fails: once, or automatically after every run. Its questions are answered here. */
import { Reply, WandSparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import { AutoFixBar, OnlineButton, useStageAgent } from '../../common'
import { AnswerDialog } from '../dialogs/answer-dialog'
import type { LoadedStage09 } from '../use-stage09'
import { hasProblems, leadingAction } from '../words'

/** The questions that have opened their dialog already. Each does so only once while the window is open. */
const presented = new Set<string>()

export function FixBar({ handle }: { handle: LoadedStage09 }) {
  const { projectId, autoFix } = handle.state
  const { active, trail } = autoFix
  const { product } = useStageAgent()
  const { canRun } = useStageAccess()
  const [isAnswering, setAnswering] = useState(false)
  const hasFailures = hasProblems(handle.state)
  const question = hasFailures && !active ? autoFix.question : null

  // A remembered view is from an earlier visit: its question may be answered by now.
  const questionKey = question && canRun && !handle.remembered ? `${projectId}:${question.at}` : null
  useEffect(() => {
    if (!questionKey || presented.has(questionKey)) return
    presented.add(questionKey)
    setAnswering(true)
  }, [questionKey])

  if (!hasFailures && !active && !trail.length) return null
  const leading = leadingAction(handle.state)
  return (
    <>
      <AutoFixBar
        autoFix={autoFix}
        failed={hasFailures}
        disabled={handle.isUnavailable}
        words={{
          on: `${product} edits the app, deploys it to test and re-runs the validation, up to 3 times.`,
          off: `Turn it on, or fix once with ${product}.`,
        }}
        allow="canRun"
        // The bar shows plain text, so Markdown's marks for bold and code are taken out.
        question={question && { ...question, text: question.text.replaceAll(/\*\*|`/g, '') }}
        onSwitch={handle.setAutoFix}
        onStop={handle.stopAutoFix}
      >
        {hasFailures && !active && (
          <StageActionsGuard>
            {question && (
              <OnlineButton
                variant={leading === 'answer' ? 'primary' : 'secondary'}
                icon={Reply}
                disabled={handle.isUnavailable}
                onClick={() => setAnswering(true)}
              >
                Answer
              </OnlineButton>
            )}
            <OnlineButton
              variant={leading === 'fix' ? 'primary' : 'secondary'}
              icon={WandSparkles}
              disabled={handle.isUnavailable}
              onClick={handle.fix}
            >
              Fix with {product}
            </OnlineButton>
          </StageActionsGuard>
        )}
      </AutoFixBar>
      {isAnswering && question && canRun && (
        <AnswerDialog handle={handle} question={question} onClose={() => setAnswering(false)} />
      )}
    </>
  )
}
