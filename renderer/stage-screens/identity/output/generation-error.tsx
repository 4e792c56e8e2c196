/** Why the last generation ended without a result, and the way on. */
import type { Stage03View } from '../../../../main/stages/design/identity/records'
import { StepFailure } from '../../common'
import type { LoadedStage03 } from '../use-stage03'

const FAILURE_TITLE: Record<NonNullable<Stage03View['failure']>, string> = {
  exit: 'The engine stopped with an error',
  timeout: 'The engine didn’t finish in time',
  missing: 'The engine isn’t installed',
  canceled: 'Stopped',
  error: 'The generation failed',
  quota: 'The generation failed',
  crash: 'The engine stopped unexpectedly',
  interrupted: 'Interrupted',
}

export function failureTitle({ failure, run }: Pick<Stage03View, 'failure' | 'run'>): string {
  const kind = failure ?? 'error'
  if (kind === 'error' && (run?.status === 'failed' || run?.status === 'canceled')) {
    return `Run #${run.number} failed`
  }
  return FAILURE_TITLE[kind]
}

/**
 * Whether a generation has ended without a result and can go on from there. One that couldn’t even begin, since nobody could draw,
 * has left nothing to go on with.
 */
export const canRetry = ({ error, working, noImages, run, engineRun }: Stage03View) =>
  error !== null && !working && (!noImages || (run !== null && run.number === engineRun))

interface GenerationErrorProps {
  handle: LoadedStage03
  /** Whether the notice has the screen’s primary button. */
  leads?: boolean
  /** The buttons stand under the text, and not beside it. */
  stacked?: boolean
}

export const GenerationError = ({ handle, leads, stacked }: GenerationErrorProps) => (
  <StepFailure handle={handle} title={failureTitle(handle.state)} lead={leads} stacked={stacked}>
    {retryHint(handle.state)}
  </StepFailure>
)

/** What is said in place of the error’s own text, or null when that says enough. */
function retryHint({ noImages, failure }: Stage03View): string | null {
  // The last run stopped because nobody could draw. As long as that holds, `NoImages` stands here in place of this notice.
  if (noImages) return 'The logos can be drawn now. “Try again” goes on from where it stopped.'
  if (failure !== 'canceled') return null
  return 'You stopped the generation. “Try again” goes on from where it stopped, in a new run.'
}
