/** The conversation with the agent about the deployment. Its field is always there, at the foot of the rail. */
import { Rocket, Square } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Stage08Phase } from '../../../../main/stages/test-deploy/records'
import { Button, Foot, Loading, useFollowing } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Elapsed, OnlineButton, useStageAgent } from '../../common'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'
import { Composer } from './composer'
import { Messages } from './messages'
import { deployHint, examplesFor } from './words'

interface AgentChatProps {
  handle: LoadedStage08
  /** The conversation is on show, and has all the height over its field. */
  open: boolean
  /** Puts it on show, as when something is sent from the field. */
  onOpen: () => void
}

export function AgentChat({ handle, open, onOpen }: AgentChatProps) {
  const { messages, working, undeployed } = handle.state.agent
  // Only here: what is typed may have secrets in it.
  const [draft, setDraft] = useState('')
  const field = useRef<HTMLTextAreaElement>(null)
  const { end, follow } = useFollowing(`${messages.at(-1)?.id} ${working?.trail.join('\n')}`)
  const isEmpty = messages.length === 0 && !working
  return (
    <>
      {/* Out of sight it stays as it is, with what is typed into its forms. */}
      <div
        hidden={!open}
        role="log"
        aria-label="Conversation with the agent"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
        tabIndex={0}
        ref={end.bodyRef}
        onScroll={end.onBodyScroll}
        className={styles.scroller}
      >
        {isEmpty ? (
          <Beginning
            handle={handle}
            onPick={example => {
              setDraft(example)
              field.current?.focus()
            }}
          />
        ) : (
          <Messages handle={handle} />
        )}
      </div>
      <Foot aria-label="Agent">
        {working && <AtWork handle={handle} working={working} />}
        {undeployed && !working && <Undeployed handle={handle} />}
        <Composer
          handle={handle}
          field={field}
          text={draft}
          onChange={setDraft}
          onSent={() => {
            setDraft('')
            follow(true)
            onOpen()
          }}
        />
      </Foot>
    </>
  )
}

function Beginning({ handle, onPick }: { handle: LoadedStage08; onPick: (example: string) => void }) {
  const { product } = useStageAgent()
  return (
    <div className={styles.beginning}>
      <p>
        Ask about this deployment or request a change. {product} edits the code (Plovin commits and pushes it
        to the deploy branch) and changes the setup; it asks you for the variables it needs.
      </p>
      <StageActionsGuard allow="canDeploy" className={styles.examples}>
        <div className={styles.examples}>
          {examplesFor(handle.state.route).map(example => (
            <Button
              key={example}
              size="sm"
              disabled={hasToWait(handle) || handle.state.working !== null}
              onClick={() => onPick(example)}
            >
              {example}
            </Button>
          ))}
        </div>
      </StageActionsGuard>
    </div>
  )
}

interface AtWorkProps {
  handle: LoadedStage08
  working: NonNullable<LoadedStage08['state']['agent']['working']>
}

/** Over the field, where the way to stop it never scrolls away. */
function AtWork({ handle, working: { activity, since } }: AtWorkProps) {
  const { name } = useStageAgent()
  return (
    <div className={styles.now}>
      <Loading title={activity} className={styles.activity}>
        <span className={styles.cut}>{activity || `${name} is working…`}</span>
      </Loading>
      <span className={styles.time}>
        <Elapsed since={since} />
      </span>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          icon={Square}
          disabled={handle.isUnavailable || activity === 'Stopping…'}
          onClick={handle.agentStop}
        >
          Stop
        </Button>
      </StageActionsGuard>
    </div>
  )
}

/** Elsewhere the top bar has the button that leads on, and deploys the same. */
const LEADS: readonly Stage08Phase[] = ['failed', 'live', 'approved']

const Undeployed = ({ handle }: { handle: LoadedStage08 }) => (
  <div className={styles.now}>
    <p className={styles.hint}>{deployHint(handle.state)}</p>
    <StageActionsGuard allow="canDeploy">
      <OnlineButton
        size="sm"
        variant={LEADS.includes(handle.state.phase) ? 'primary' : 'secondary'}
        icon={Rocket}
        disabled={hasToWait(handle) || handle.state.working !== null}
        onClick={handle.agentDeploy}
      >
        Deploy the changes
      </OnlineButton>
    </StageActionsGuard>
  </div>
)
