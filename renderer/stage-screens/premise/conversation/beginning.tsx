/** The card in the conversation that starts the stage, or tells what this computer lacks for it. */
import { Play } from 'lucide-react'
import type { ReactNode } from 'react'
import { StageActionsGuard } from '../../../ui/session'
import { Lacks, OnlineButton, useLacks, useStageAgent } from '../../common'
import type { LoadedStage01 } from '../use-stage01'
import styles from './conversation.module.css'

/**
 * Shows one of two cards: what is lacking, or the start button with a sentence on what will
 * happen. Both lead to the same `start`.
 */
export function StartCard({ handle: { state, pending, isUnavailable, start } }: { handle: LoadedStage01 }) {
  const agent = useStageAgent()
  const lacks = useLacks(state.stage)
  // Shared by both sentences below, which differ only in whether the repository has to be cloned
  // first.
  const command = (
    <>
      <code>/vask:start</code> with your premise in {agent.product}
    </>
  )

  // A single lack is enough to replace the start button. `start` goes along as `onMended`, so the
  // stage can begin from this card as well.
  if (lacks.length) {
    return (
      <Card title="Stage 01 can’t begin here yet">
        <Lacks lacks={lacks} onMended={start} />
      </Card>
    )
  }
  // The text depends on `state.checkout`, but the button doesn't: it calls `start` in both cases,
  // without saying whether a clone is needed.
  return (
    <Card title="Ready to start">
      <p className={styles.startText}>
        {state.checkout ? (
          <>
            Plovin runs {command}, inside <code>{state.checkout}</code>.
          </>
        ) : (
          <>
            Plovin clones <code>{state.repository}</code> into <code>~/Plovin</code> (as set in Settings →
            Repository providers), then runs {command}.
          </>
        )}{' '}
        {agent.name} asks a few questions, you answer here, and it writes <code>brainstorm.md</code> for you
        to review.
      </p>
      <StageActionsGuard>
        <OnlineButton
          variant="primary"
          icon={Play}
          loading={pending}
          disabled={isUnavailable}
          onClick={start}
        >
          Start stage 01
        </OnlineButton>
      </StageActionsGuard>
    </Card>
  )
}

/**
 * The heading's id is fixed and names the section for screen readers, so only one `Card` may be on
 * the page at a time. `StartCard` keeps to this by returning either one or the other.
 */
const Card = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-labelledby="ready-to-start" className={styles.start}>
    <h3 id="ready-to-start" className={styles.startTitle}>
      {title}
    </h3>
    {children}
  </section>
)
