/** The notice of a stage that another computer works on, and the way to go on with its run here. */
import { Laptop } from 'lucide-react'
import { useState } from 'react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { Run } from '../../../../main/session/records'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { useAction, usePolling } from '../../../ui/data'
import { sharedValue, useShared } from '../../../ui/data/shared-value'
import { relativeTime, runIsActive } from '../../../ui/format'
import { Button, ConfirmDialog, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard, useWorkspace } from '../../../ui/session'
import type { Shown, StageHandle } from '../frame/stage-view'

/** How often it is asked whether the other computer still works. */
const ASK_MS = 15_000
/** A computer at work gives a sign every 15 seconds: after so long without one, it may be asleep. */
const SILENT_MS = 60_000

/** When the runs went on elsewhere whose notices the user has closed. */
const closedNotices = sharedValue<readonly string[]>([])

type Elsewhere = NonNullable<StageView['elsewhere']>
const isAlive = ({ quietMs }: Elsewhere) => quietMs <= SILENT_MS

/** Names the work of one computer on one run. When another takes the run over, it is another one. */
const claimOf = ({ id }: Run, { number }: Elsewhere) => `${id}:${number}`

interface RunningElsewhereProps {
  handle: Shown<Pick<StageHandle<StageView>, 'state' | 'remembered' | 'pending' | 'reload' | 'freezeDuring'>>
  /** What “Resume” or “Try again” does. */
  goOn: () => Promise<unknown>
}

export function RunningElsewhere({ handle, goOn }: RunningElsewhereProps) {
  const { elsewhere, run, takenOver } = handle.state
  const ownMemberId = useWorkspace().me?.membership?.id
  const memberId = elsewhere ? elsewhere.memberId : takenOver?.by
  const worker = { isUser: memberId === ownMemberId, name: useMemberName(memberId) }
  const takeOver = useTakeOver(handle, goOn)
  usePolling(handle.reload, { everyMs: ASK_MS, isActive: Boolean(elsewhere) })

  if (!run) return null
  if (!elsewhere) return takenOver && <WentOn run={run} at={takenOver.at} worker={worker} />
  return <WorkElsewhere handle={handle} run={run} elsewhere={elsewhere} worker={worker} takeOver={takeOver} />
}

/** Who works, or has worked, on the other computer. */
interface Worker {
  isUser: boolean
  name: string | null
}

const subjectOf = ({ isUser, name }: Worker) => (isUser ? 'You' : (name ?? 'Somebody'))

/** The run was at work here, until another computer took it over at this time. */
function WentOn({ run, at, worker }: { run: Run; at: string; worker: Worker }) {
  if (useShared(closedNotices).includes(at)) return null
  return (
    <InlineAlert
      tone="info"
      icon={Laptop}
      title={`Run #${run.number} went on somewhere else`}
      onDismiss={() => closedNotices.set([...closedNotices.get(), at])}
    >
      {subjectOf(worker)} continued it on another computer, so the work here has stopped.
    </InlineAlert>
  )
}

/** Takes the run over from the other computer, after a question if that still works. */
function useTakeOver(handle: RunningElsewhereProps['handle'], goOn: RunningElsewhereProps['goOn']) {
  const { busy, error, run: act } = useAction<'take over'>()
  /** The work that the user is asked about. If meanwhile somebody else has taken over, the answer doesn't hold for theirs. */
  const [questionedClaim, setQuestionedClaim] = useState<string | null>(null)

  async function continueHere(confirmedClaim: string | null = null) {
    setQuestionedClaim(null)
    // The work may have ended since the last time that it was asked about.
    const view = await handle.reload()
    if (!view?.elsewhere || !view.run) return
    const claim = claimOf(view.run, view.elsewhere)
    if (confirmedClaim !== claim && isAlive(view.elsewhere)) return setQuestionedClaim(claim)

    const { id } = view.run
    const takeOver = async () => {
      const taken = await window.plovin!.pipeline.takeOver(id)
      const viewAfter = taken.ok && (await handle.reload())
      // Nothing has to go on where a person is waited for.
      if (viewAfter && !viewAfter.waits) await goOn()
      return taken
    }
    await act('take over', () => handle.freezeDuring(takeOver), 'Couldn’t take the run over.')
  }

  return { busy, error, questionedClaim, continueHere, cancel: () => setQuestionedClaim(null) }
}

interface WorkElsewhereProps extends Pick<RunningElsewhereProps, 'handle'> {
  run: Run
  elsewhere: Elsewhere
  worker: Worker
  takeOver: ReturnType<typeof useTakeOver>
}

function WorkElsewhere({ handle, run, elsewhere, worker, takeOver }: WorkElsewhereProps) {
  const { busy, error, questionedClaim, continueHere, cancel } = takeOver
  const isSilent = !isAlive(elsewhere)
  // Work on a run that has ended is free for others as soon as it gives no more signs: nobody has to take it over.
  // The number is 0 for work that has no run of its own, as the preview of a phase: that can’t be taken over.
  const canTakeOver = elsewhere.number > 0 && runIsActive(run)
  const works = `${subjectOf(worker)} ${worker.isUser ? 'are' : 'is'} working on`
  const theirComputer = worker.isUser ? 'your other computer' : `${worker.name ?? 'somebody'}’s computer`

  function text() {
    if (error !== null) return error
    if (busy) return 'Getting everything ready here. The other computer works on until then.'
    const stopped = handle.state.takenOver ? ', and the work here has stopped' : ''
    const lastSign = relativeTime(new Date(Date.now() - elsewhere.quietMs).toISOString())
    const asleep = isSilent ? ' That computer may be asleep or switched off.' : ''
    return `${works} it on another computer${stopped}. Last sign: ${lastSign}.${asleep}`
  }

  const calmTone = isSilent ? 'warning' : 'info'
  return (
    <InlineAlert
      tone={error ? 'danger' : calmTone}
      icon={Laptop}
      title={canTakeOver ? `Run #${run.number} is running somewhere else` : 'This is running somewhere else'}
      actions={
        canTakeOver && (
          <StageActionsGuard>
            <Button
              size="sm"
              loading={busy !== null || handle.pending}
              disabled={handle.remembered}
              title="The other computer stops, and the work goes on here."
              onClick={() => continueHere()}
            >
              Continue here
            </Button>
          </StageActionsGuard>
        )
      }
    >
      {text()}
      {questionedClaim === claimOf(run, elsewhere) && (
        <ConfirmDialog
          icon={Laptop}
          title={`Stop the work on ${theirComputer}?`}
          confirm="Stop it and continue here"
          busy={false}
          onConfirm={() => continueHere(questionedClaim)}
          onClose={cancel}
        >
          <p>{`${works} run #${run.number} right now. The agent there stops in the middle of its work.`}</p>
        </ConfirmDialog>
      )}
    </InlineAlert>
  )
}
