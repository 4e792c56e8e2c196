/** What the user writes for the next run of the plan, and the field in which they do. */
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import type { CuratedPhase } from '../../../main/stages/build/plan/records'
import { useFeedbackDraft } from '../common'
import { phaseTitle } from './plan'
import type { LoadedStage05 } from './use-stage05'

export function usePlanFeedback({ state, remembered }: LoadedStage05) {
  const { projectId, run, working } = state
  // The feedback of a failed run comes back into the field. A view remembered from an earlier visit may not have the newest run yet.
  const [text, setText] = useFeedbackDraft(`stage05:${projectId}`, remembered ? null : run, working)
  const field = useRef<HTMLTextAreaElement>(null)

  /** Puts the cursor behind the last word. */
  function focus() {
    const { current } = field
    current?.focus()
    current?.setSelectionRange(current.value.length, current.value.length)
  }

  return {
    text,
    setText,
    field,
    focus,
    /** Begins a line about the phase, for the user to go on with. */
    startLineOn(phase: CuratedPhase) {
      const line = `${phaseTitle(phase)}: `
      const textBefore = text.trim()
      flushSync(() => setText(textBefore ? `${textBefore}\n${line}` : line))
      focus()
    },
  }
}
