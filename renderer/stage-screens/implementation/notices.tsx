/** The notices over the panes of stage 06: fixes that a later stage wants, and whatever keeps the work from going on. */
import { Pause } from 'lucide-react'
import type { Stage06View } from '../../../main/stages/build/phases/records'
import { counted } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import { interruptionReason, ReturnedBanner, useNeighbours } from '../common'
import { TakeFiles, useUsersFiles } from './approval/take-files'
import type { LoadedStage06 } from './use-stage06'
import { currentPhase } from './words'

interface Notices06Props {
  handle: LoadedStage06
  onReport: () => void
  /** `error`: why a merged phase couldn’t be deployed. */
  deploys: { error: string | null; clearError: () => void }
}

/**
 * The notices are independent of each other, and several can stand at once in this order. They
 * give way to running work differently: the question about mended files and the interruption wait
 * until nothing runs, while the blocked pull request is hidden only by a fix.
 */
export const Notices06 = ({ handle, onReport, deploys }: Notices06Props) => {
  const { state } = handle
  // `error` is not printed here. It only holds back the interruption notice, and it is not the
  // same as `deploys.error`, which has an alert of its own.
  const { report, working, gitError, interrupted, error } = state
  return (
    <>
      <Returned state={state} />
      {state.asksForFiles && !working && <MendedFiles handle={handle} />}
      {report && report.problems.length > 0 && !working?.fixing && (
        <InlineAlert
          tone="danger"
          actions={
            <Button size="sm" onClick={onReport}>
              Open the report
            </Button>
          }
        >
          PR #{report.number} can’t be merged yet: {report.problems.join(' · ')}.
        </InlineAlert>
      )}
      {gitError && <InlineAlert tone="warning">{gitError}</InlineAlert>}
      {interrupted && !working && error === null && (
        <InlineAlert tone="warning" icon={Pause} title={`Run #${interrupted.run} was interrupted`}>
          {interruptionReason(interrupted.reason)}
          {/* Between two phases nothing was interrupted halfway, and the button says “Start”, not “Resume”. */}
          {currentPhase(state)?.status !== 'pending' &&
            ' Resume goes on from where it stopped, in a new run.'}
        </InlineAlert>
      )}
      {deploys.error !== null && (
        <InlineAlert
          tone="danger"
          actions={
            <Button variant="link" onClick={deploys.clearError}>
              Dismiss
            </Button>
          }
        >
          Couldn’t deploy to test: {deploys.error}
        </InlineAlert>
      )}
    </>
  )
}

function Returned({ state }: { state: Stage06View }) {
  const { next } = useNeighbours()
  const { stage, loopReturn, phase, working, error } = state
  // The view and the stage each carry a `loopReturn`: the view's has the number of fix tasks and
  // the stage it came from, the stage's goes to the banner. Both must be there, and approval
  // removes the banner.
  if (!loopReturn || !stage.loopReturn || phase === 'approved') return null
  // Continue is promised only when the stage is returned, idle and without an error. Otherwise
  // this is empty and one task reads “· 1 fix task in the Fixes phase below.”
  const onward =
    phase === 'returned' && !working && error === null ? ' — Continue runs them and hands the stage back' : ''
  // The sender is named only if it is the very next stage; for one further on the banner gets
  // null. With no fix tasks the child is `false`, which React renders as nothing.
  return (
    <ReturnedBanner
      loopReturn={stage.loopReturn}
      fromName={next?.number === loopReturn.from ? next.name : null}
    >
      {loopReturn.fixTasks > 0 &&
        `· ${counted(loopReturn.fixTasks, 'fix task')} in the Fixes phase below${onward}.`}
    </ReturnedBanner>
  )
}

/** Asks which files the user has mended by hand. */
function MendedFiles({ handle }: Pick<Notices06Props, 'handle'>) {
  // The hook is called in a component of its own, so it runs only while the question is on show.
  const usersFiles = useUsersFiles(handle.state.projectId)
  return (
    <TakeFiles
      handle={handle}
      usersFiles={usersFiles}
      label="Continue with the ticked files"
      labelForNone="Continue without them"
    >
      Tick those in which you have mended something. The others stay in your folder, and nobody else gets
      them.
    </TakeFiles>
  )
}
