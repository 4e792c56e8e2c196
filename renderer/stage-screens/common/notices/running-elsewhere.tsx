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

const ASK_MS = 15_000
/** Who works gives a sign every 15 seconds. */
const SILENT_MS = 60_000

/** The notices that the user has closed, by when the run went on elsewhere. */
const closed = sharedValue<readonly string[]>([])

type Elsewhere = NonNullable<StageView['elsewhere']>
const isAlive = ({ quietMs }: Elsewhere) => quietMs <= SILENT_MS
const claimOf = ({ id }: Run, { number }: Elsewhere) => `${id}:${number}`

interface RunningElsewhereProps {
  handle: Shown<Pick<StageHandle<StageView>, 'state' | 'remembered' | 'pending' | 'reload' | 'freezeDuring'>>
  /** What “Resume” or “Try again” does. */
  goOn: () => Promise<unknown>
}

export function RunningElsewhere({ handle, goOn }: RunningElsewhereProps) {
  const { elsewhere, run, takenOver } = handle.state
  const own = useWorkspace().me?.membership?.id
  const by = elsewhere ? elsewhere.memberId : takenOver?.by
  const name = useMemberName(by)
  const { busy, error, run: act } = useAction<'take over'>()
  usePolling(handle.reload, { everyMs: ASK_MS, isActive: Boolean(elsewhere) })
  /** Whose work it is about: another’s isn’t stopped with the same click. */
  const [asking, setAsking] = useState<string | null>(null)
  const isClosed = useShared(closed).includes(takenOver?.at ?? '')
  if (!run) return null
  const who = by === own ? 'You' : (name ?? 'Somebody')
  if (!elsewhere) {
    return (
      takenOver &&
      !isClosed && (
        <InlineAlert
          tone="info"
          icon={Laptop}
          title={`Run #${run.number} went on somewhere else`}
          onDismiss={() => closed.set([...closed.get(), takenOver.at])}
        >
          {who} continued it on another computer, so the work here has stopped.
        </InlineAlert>
      )
    )
  }
  // Without a run that is open, such work is free for others as soon as it gives no more signs.
  const canTake = elsewhere.number > 0 && runIsActive(run)

  async function continueHere(sure: string | null = null) {
    setAsking(null)
    // The work may have ended since the last time that it was asked about.
    const now = await handle.reload()
    if (!now?.elsewhere || !now.run) return
    const claim = claimOf(now.run, now.elsewhere)
    if (sure !== claim && isAlive(now.elsewhere)) return setAsking(claim)
    const { id } = now.run
    const takeOver = async () => {
      const taken = await window.plovin!.pipeline.takeOver(id)
      // Nothing has to go on where a person is waited for.
      const free = taken.ok && (await handle.reload())
      if (free && !free.waits) await goOn()
      return taken
    }
    await act('take over', () => handle.freezeDuring(takeOver), 'Couldn’t take the run over.')
  }

  const works = `${who} ${by === own ? 'are' : 'is'} working on`
  const silent = !isAlive(elsewhere)
  const sign = `Last sign: ${relativeTime(new Date(Date.now() - elsewhere.quietMs).toISOString())}.`
  return (
    <InlineAlert
      tone={error ? 'danger' : silent ? 'warning' : 'info'}
      icon={Laptop}
      title={`${canTake ? `Run #${run.number}` : 'This'} is running somewhere else`}
      actions={
        canTake && (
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
      {error ??
        (busy && 'Getting everything ready here. The other computer works on until then.') ??
        `${works} it on another computer${takenOver ? ', and the work here has stopped' : ''}. ${sign}${silent ? ' That computer may be asleep or switched off.' : ''}`}
      {asking === claimOf(run, elsewhere) && (
        <ConfirmDialog
          icon={Laptop}
          title={`Stop the work on ${by === own ? 'your other computer' : `${name ?? 'somebody'}’s computer`}?`}
          confirm="Stop it and continue here"
          busy={false}
          onConfirm={() => continueHere(asking)}
          onClose={() => setAsking(null)}
        >
          <p>{`${works} run #${run.number} right now. The agent there stops in the middle of its work.`}</p>
        </ConfirmDialog>
      )}
    </InlineAlert>
  )
}
