/** The notice of a stage that another computer works on, and the way to go on with its run here. */
import { Laptop } from 'lucide-react'
import { useState } from 'react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { useAction, usePolling } from '../../../ui/data'
import { relativeTime } from '../../../ui/format'
import { Button, ConfirmDialog, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard, useWorkspace } from '../../../ui/session'
import type { Shown, StageHandle } from '../frame/stage-view'

const ASK_MS = 15_000
/** Who works gives a sign every 15 seconds. */
const SILENT_MS = 60_000

const isAlive = ({ quietMs }: NonNullable<StageView['elsewhere']>) => quietMs <= SILENT_MS

interface RunningElsewhereProps {
  s: Shown<Pick<StageHandle<StageView>, 'state' | 'remembered' | 'pending' | 'reload'>>
  /** What “Resume” or “Try again” does. */
  goOn: () => Promise<unknown>
}

export function RunningElsewhere({ s, goOn }: RunningElsewhereProps) {
  const { elsewhere, run, takenOver } = s.state
  const own = useWorkspace().me?.membership?.id
  const name = useMemberName(elsewhere?.memberId)
  const { busy, error, run: act } = useAction<'take over'>()
  usePolling(s.reload, Boolean(elsewhere), ASK_MS)
  const [asking, setAsking] = useState(false)
  if (!run) return null
  if (!elsewhere)
    return (
      takenOver && (
        <InlineAlert tone="info" icon={Laptop} title={`Run #${run.number} went on somewhere else`}>
          Somebody has continued it on another computer. The work here has stopped.
        </InlineAlert>
      )
    )
  // Without a run of its own, such work is free for others as soon as it gives no more signs.
  const canTake = elsewhere.number > 0

  async function continueHere(sure = false) {
    setAsking(false)
    // The work may have ended since the last time that it was asked about.
    const now = await s.reload()
    if (!now?.elsewhere || !now.run) return
    if (!sure && isAlive(now.elsewhere)) return setAsking(true)
    const { id } = now.run
    const taken = await act(
      'take over',
      () => window.plovin!.pipeline.takeOver(id),
      'Couldn’t take the run over.',
    )
    if (!taken.ok) return
    // Nothing has to go on where a person is waited for.
    const free = await s.reload()
    if (free && !free.waits) await goOn()
  }

  const who = elsewhere.memberId === own ? 'You are' : `${name ?? 'Somebody'} is`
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
              loading={busy !== null || s.pending}
              disabled={s.remembered}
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
        `${who} working on it on another computer${takenOver ? ', and the work here has stopped' : ''}. ${sign}${silent ? ' That computer may be asleep or switched off.' : ''}`}
      {asking && (
        <ConfirmDialog
          icon={Laptop}
          title={`Stop the work on ${elsewhere.memberId === own ? 'your other computer' : `${name ?? 'somebody'}’s computer`}?`}
          confirm="Stop it and continue here"
          busy={false}
          onConfirm={() => continueHere(true)}
          onClose={() => setAsking(false)}
        >
          <p>{`${who} working on run #${run.number} right now. The agent there stops in the middle of its work.`}</p>
        </ConfirmDialog>
      )}
    </InlineAlert>
  )
}
