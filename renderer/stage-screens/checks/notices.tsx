/** The notices over the panes of stage 07: why the checks have stopped, and why the results wait for somebody. */
import { Pause, RotateCcw } from 'lucide-react'
import type { Stage07View } from '../../../main/stages/checks/records'
import { counted } from '../../ui/format'
import { InlineAlert } from '../../ui/kit'
import { StageActionsGuard, useStageAccess } from '../../ui/session'
import { interruptionReason, MissingRepository, OnlineButton, SentBack, WayOn } from '../common'
import { PickFiles, usePickedFiles } from './pick-files'
import type { LoadedStage07 } from './use-stage07'
import { CHANGED_SINCE, countOf, needsRerun } from './words'

/**
 * Each notice decides for itself whether it shows, so several can stand here at once. For an
 * interrupted run, `RunError` and `StoppedRun` exclude each other: the first needs an error, the
 * second needs there to be none.
 */
export function Notices07({ handle }: { handle: LoadedStage07 }) {
  const { gitError } = handle.state
  return (
    <>
      <SentBack state={handle.state} />
      <RunError handle={handle} />
      {gitError && <InlineAlert tone="warning">{gitError}</InlineAlert>}
      <StoppedRun state={handle.state} />
      {handle.state.phase === 'approved' && handle.state.stage.stale && (
        <InlineAlert tone="warning">{CHANGED_SINCE}</InlineAlert>
      )}
      {needsRerun(handle.state) && <NeedsRerun handle={handle} />}
      <WaitingGate state={handle.state} />
    </>
  )
}

/** The checks have to run again. When the user’s own files are why, they say first which of them belong to the product. */
function NeedsRerun({ handle }: { handle: LoadedStage07 }) {
  // Called here and not in `PickFiles`, which only receives the result and clears the choice once
  // the checks have been started again.
  const picked = usePickedFiles(handle)
  const { gateReasons, usersFiles } = handle.state
  return (
    <>
      <InlineAlert tone="warning">{gateReasons.join(' ')}</InlineAlert>
      {usersFiles.some(({ asks }) => asks) && (
        <PickFiles handle={handle} picked={picked} needsCheck>
          Tick those in which you have mended something. The others stay in your folder, and nobody else gets
          them.
        </PickFiles>
      )}
    </>
  )
}

/**
 * Shows the error of the stage with a way on: a retry for a missing repository, otherwise the link
 * of `way` and, after an interruption, a button to resume.
 */
function RunError({ handle }: { handle: LoadedStage07 }) {
  const { working, error, missingRepository, phase } = handle.state
  // While something is working, the error is held back, as a new attempt is already under way.
  if (error === null || working) return null
  // An interrupted run is taken up again, anything else starts anew. Only the missing repository
  // needs this choice, because the button further down shows for an interruption alone.
  const goOn = phase === 'interrupted' ? handle.resume : handle.start
  if (missingRepository) {
    return (
      <MissingRepository
        repository={missingRepository}
        message={error}
        pending={handle.pending}
        onRetry={() => void goOn()}
      />
    )
  }
  return (
    <InlineAlert
      tone="danger"
      actions={
        <>
          <WayOn way={handle.state.way} />
          {phase === 'interrupted' && (
            <StageActionsGuard>
              <OnlineButton
                size="sm"
                variant="ghost"
                icon={RotateCcw}
                disabled={handle.isUnavailable}
                onClick={handle.resume}
              >
                Try again
              </OnlineButton>
            </StageActionsGuard>
          )}
        </>
      }
    >
      {error}
    </InlineAlert>
  )
}

/** The application was closed while the checks ran. The run has ended with it, and can’t be resumed. */
const closedInterruption = ({ phase, run }: Pick<Stage07View, 'phase' | 'run'>) =>
  phase === 'interrupted' && run?.status === 'failed' && run.error?.code === 'interrupted'

/**
 * Tells apart three ends of a run: interrupted but resumable, ended together with the app, and
 * canceled.
 */
function StoppedRun({ state }: { state: Stage07View }) {
  const { phase, run, checks, error, elsewhere } = state
  if (!run) return null
  const errorMessage = run.error?.message
  // An error is shown by `RunError`, so this stays silent then, and also when `elsewhere` is set.
  if (phase === 'interrupted' && error === null && !elsewhere) {
    if (!closedInterruption(state)) {
      return (
        <InlineAlert tone="warning" icon={Pause}>
          Run #{run.number} stopped before every check finished. Resume runs what’s left.
        </InlineAlert>
      )
    }
    // Here Resume leads to a new run that repeats the checks, unlike the case above, where it does
    // only what is left. A message kept with the run is preferred to the general sentence.
    return (
      <InlineAlert tone="warning" icon={Pause} title={`Run #${run.number} was interrupted`}>
        {errorMessage ? interruptionReason(errorMessage) : 'The app quit while the checks ran.'} Resume runs
        the checks again in a new run.
      </InlineAlert>
    )
  }
  // A run canceled before it had any checks gets no notice, and neither does one after which work
  // has already begun again.
  if (run.status === 'canceled' && checks.length > 0 && !state.working) {
    return (
      <InlineAlert tone="warning" icon={Pause} title={`Run #${run.number} was canceled`}>
        {errorMessage || 'It stopped before every check finished.'} Run the checks again to test the code.
      </InlineAlert>
    )
  }
  return null
}

/** Why the results wait for an approval, although the stage’s gate is automatic. */
function heldReason({ checks, stage, pending, usersFiles }: Stage07View): string {
  // Only those of the user’s files that still ask for a decision.
  const asked = usersFiles.flatMap(({ path, asks }) => (asks ? path : []))
  // The Set counts a path once even if it is in both lists: `a.ts` and `b.ts` pending with `b.ts`
  // asked make 2, not 3.
  const count = new Set([...pending, ...asked]).size
  // Undecided files are named before resolved findings, and alone, because the approval dialog is
  // where the user decides on them.
  if (count) {
    const files = count === 1 ? '1 changed file isn’t' : `${count} changed files aren’t`
    return `${files} part of the product yet. Approve Build-result.md: it shows them, and you decide.`
  }

  // Gives up to two parts, dismissed before fixed, and skips one with a count of zero. Two
  // dismissed and one fixed read "2 findings were dismissed and 1 finding was fixed in this run."
  const resolved = (['dismissed', 'fixed'] as const).flatMap(resolution => {
    const count = countOf(checks, resolution)
    return count ? `${counted(count, 'finding')} ${count === 1 ? 'was' : 'were'} ${resolution}` : []
  })
  // `WaitingGate` has already ruled out the `approval` mode, so whatever isn’t `auto` is named as
  // the pause on failure.
  const gate = stage.gateMode === 'auto' ? 'Auto-continue' : 'Pause on failure'
  const rule = `The “${gate}” gate only goes on by itself after a clean run: approve Build-result.md to continue.`
  return resolved.length ? `${resolved.join(' and ')} in this run. ${rule}` : rule
}

function WaitingGate({ state }: { state: Stage07View }) {
  const { phase, stage } = state
  const { canApprove } = useStageAccess()
  // With the `approval` gate, waiting for somebody is the normal course and needs no explanation.
  // The other gates can go on by themselves, so the user is told why this one didn’t.
  if (phase !== 'ready' || stage.status !== 'needs_review' || stage.gateMode === 'approval') return null
  return (
    <InlineAlert
      tone="warning"
      title={canApprove ? 'Waiting for your approval' : 'Waiting for a builder’s approval'}
    >
      {heldReason(state)}
    </InlineAlert>
  )
}
