/** Has the agent mend what fails: once, by itself after every run, or with the answer that it waits for. */
import { Reply, WandSparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { StageActionsGuard, useStageAccess } from '../../../ui/session'
import { AutoFixBar, OnlineButton, useStageAgent } from '../../common'
import { AnswerDialog } from '../dialogs/answer-dialog'
import type { LoadedStage09 } from '../use-stage09'
import { hasProblems, leadingAction } from '../words'

/** The questions that have shown themselves already, for as long as the window is open. */
const presented = new Set<string>()

export function FixBar({ handle }: { handle: LoadedStage09 }) {
  const { projectId, autoFix } = handle.state
  const { active, trail } = autoFix
  const { product } = useStageAgent()
  const { canRun } = useStageAccess()
  const [answering, setAnswering] = useState(false)
  const problems = hasProblems(handle.state)
  const question = problems && !active ? autoFix.question : null

  const key = question && canRun && !handle.remembered ? `${projectId}:${question.at}` : null
  useEffect(() => {
    if (!key || presented.has(key)) return
    presented.add(key)
    setAnswering(true)
  }, [key])

  if (!problems && !active && !trail.length) return null
  const way = leadingAction(handle.state)
  return (
    <>
      <AutoFixBar
        autoFix={autoFix}
        failed={problems}
        disabled={handle.isUnavailable}
        words={{
          on: `${product} edits the app, deploys it to test and re-runs the validation, up to 3 times.`,
          off: `Turn it on, or fix once with ${product}.`,
        }}
        allow="canRun"
        question={question && { ...question, text: question.text.replaceAll(/\*\*|`/g, '') }}
        onSwitch={handle.setAutoFix}
        onStop={handle.stopAutoFix}
      >
        {problems && !active && (
          <StageActionsGuard>
            {question && (
              <OnlineButton
                variant={way === 'answer' ? 'primary' : 'secondary'}
                icon={Reply}
                disabled={handle.isUnavailable}
                onClick={() => setAnswering(true)}
              >
                Answer
              </OnlineButton>
            )}
            <OnlineButton
              variant={way === 'fix' ? 'primary' : 'secondary'}
              icon={WandSparkles}
              disabled={handle.isUnavailable}
              onClick={handle.fix}
            >
              Fix with {product}
            </OnlineButton>
          </StageActionsGuard>
        )}
      </AutoFixBar>
      {answering && question && canRun && (
        <AnswerDialog handle={handle} question={question} onClose={() => setAnswering(false)} />
      )}
    </>
  )
}
