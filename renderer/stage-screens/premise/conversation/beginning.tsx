/** What stands in the conversation before the stage’s first turn on this machine. */
import { Laptop, Play } from 'lucide-react'
import { OS } from '../../../ui/format'
import { Button, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { useStageAgent } from '../../common'
import type { LoadedStage01 } from '../use-stage01'
import styles from './conversation.module.css'

export function StartCard({ s: { state, pending, start } }: { s: LoadedStage01 }) {
  const agent = useStageAgent()
  const run = (
    <>
      <code>/vask:start</code> with your premise in {agent.product}
    </>
  )
  return (
    <section aria-labelledby="ready-to-start" className={styles.start}>
      <h3 id="ready-to-start" className={styles.startTitle}>
        Ready to start
      </h3>
      <p className={styles.startText}>
        {state.checkout ? (
          <>
            Plovin runs {run}, inside <code>{state.checkout}</code>.
          </>
        ) : (
          <>
            Plovin clones <code>{state.repository}</code> into <code>~/Plovin</code> (as set in Settings →
            Repository providers), then runs {run}.
          </>
        )}{' '}
        {agent.name} asks a few questions, you answer here, and it writes <code>brainstorm.md</code> for you
        to review.
      </p>
      <StageActionsGuard>
        <Button variant="primary" icon={Play} loading={pending} onClick={start}>
          Start stage 01
        </Button>
      </StageActionsGuard>
    </section>
  )
}

export function RunningElsewhere({ s: { state, pending, start } }: { s: LoadedStage01 }) {
  const agent = useStageAgent()
  return (
    <InlineAlert
      tone="info"
      icon={Laptop}
      title={`Run #${state.run!.number} is running somewhere else`}
      actions={
        <StageActionsGuard>
          <Button size="sm" loading={pending} onClick={start}>
            Continue here
          </Button>
        </StageActionsGuard>
      }
    >
      No agent is working on it on {OS.thisDevice}: another {OS.device} may be running it, or the app that
      started it quit. If it isn’t running anywhere else, continue it here — {agent.product} starts from your
      premise in the same run.
    </InlineAlert>
  )
}
